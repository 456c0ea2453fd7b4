// Many threads use a cache at random while its backend is slow, fails, answers short, and goes offline. What they read has to
// be what a plain array of bytes has, and in the end the backend has it, too.
#include <algorithm>
#include <atomic>
#include <random>
#include <shared_mutex>
#include <thread>

#include "program.h"

using namespace tarn::test;

namespace {

constexpr int kThreads = 8, kFiles = 4, kSteps = 30;
// A file has 40 stripes, five for each thread. They are far smaller than the 65536-byte blocks set
// below, so threads share blocks of the cache although they never share bytes.
constexpr int64_t kStripe = 3000;  // each thread has every eighth of a file for its own
constexpr int64_t kLargest = 40 * kStripe;

struct Plan {
  const char* name;
  int32_t cache_mode;
  int32_t serialization_mode;
  int32_t reading;
  int32_t writing;
};

constexpr Plan kPlans[] = {
    {"exact pieces", 0, 0, 0x808, 0x2808},
    {"whole blocks anywhere", 0, 1, 0x408, 0x2408},
    {"aligned blocks", 0, 2, 0x404, 0x2404},
    {"aligned, as long as needed", 0, 3, 0x804, 0x2804},
    {"whole files", 0, 3, 0x108, 0x108},
    {"from the start on", 0, 0, 0x801, 0x1801},
    {"from the start on, in blocks", 0, 2, 0x401, 0x1402},
    {"the rest of the file", 0, 3, 0x208, 0x1808},
    {"many readers", 0, 4, 0x808, 0x2808},
    {"never written back", 1, 3, 0x418, 0x2428},
    {"nothing kept", 2, 2, 0x808, 0x2808},
    {"written through", 3, 1, 0x808, 0x2808},
};

// The model of one file. Threads that stay within their own stripes hold the lock shared; who
// resizes, reopens or purges holds it alone.
struct PlainFile {
  std::string name;
  std::shared_mutex shape;  // held alone by who changes more than his own bytes
  // Atomic because several writers that hold the lock shared may lengthen the file at once.
  std::atomic<int64_t> size{0};
  // Has its full length from the start, so that no write moves the buffer under another thread.
  // Whatever lies behind size is zero, as it must read once the file grows.
  std::string bytes = std::string(kLargest, '\0');
};

class Work {
 public:
  Work(Program& program, const Plan& plan) : program_(program), plan_(plan) {
    for (int i = 0; i < kFiles; ++i) files_[i].name = "file " + std::to_string(i);
    program.on_transfer = [this](bool, Event& event) { return AnswerOf(event); };
  }

  // Everything that the threads find wrong; they can't stop the test.
  std::string Run(uint32_t seed) {
    // From here until the threads are done the backend misbehaves. Before and after, the checks
    // need one that answers properly.
    is_fair_ = false;
    std::vector<std::thread> threads;
    std::atomic<bool> is_over{false};
    // Moves the program's clock on, so that delayed work falls due, and switches between online
    // and offline at random. About one switch in four goes offline.
    std::thread weather([&] {
      for (std::mt19937 random(seed); !is_over; usleep(200)) {
        program_.clock().Advance(20);
        if (random() % 50 == 0) SetOffline(random() % 4 == 0);
      }
      // The last random switch may have left the cache offline, and the checks afterwards need the
      // backend.
      SetOffline(false);
    });
    for (int t = 0; t < kThreads; ++t)
      threads.emplace_back([this, t, random = std::mt19937(seed * 100 + t)]() mutable {
        for (int i = 0; i < kSteps && Complaint().empty(); ++i) Step(t, random);
      });
    for (std::thread& thread : threads) thread.join();
    // Only now, since a worker that retries while offline depends on this thread to bring the
    // backend back.
    is_over = true;
    weather.join();
    is_fair_ = true;
    return Complaint();
  }

  void OpenAll() {
    for (PlainFile& file : files_) program_.Open(file.name, file.size);
  }
  // First the cache has to give the right bytes, then, after a flush, the backend too. Old errors
  // are reset first, so that they don't spoil the flush.
  void CheckAll() {
    for (PlainFile& file : files_) {
      const std::string plain = file.bytes.substr(0, static_cast<size_t>(file.size));
      (void)ResetErrors(file);
      CheckBytes(program_.ReadAll(file.name), plain);
      // In this mode changes don't go to the backend, so its bytes can't be compared.
      if (plan_.cache_mode == TarnCache_Mode_NeverFlush) continue;
      CHECK(program_.Flush(file.name) == "");
      // The backend's copy may be longer than the file. Only the part within the file's size
      // counts.
      CheckBytes(program_.Stored(file.name).substr(0, plain.size()), plain);
    }
  }
  // Reports the range from the first to behind the last difference instead of two huge strings.
  // For "abXdYf" against "abcdef" it is 2 to 5. A mere difference in length is caught by the first
  // check.
  static void CheckBytes(const std::string& found, const std::string& plain) {
    CHECK(found.size() == plain.size());
    const auto [other, wanted] = std::mismatch(found.begin(), found.end(), plain.begin(), plain.end());
    if (wanted == plain.end()) return;
    const auto last = std::mismatch(found.rbegin(), found.rend(), plain.rbegin(), plain.rend());
    const auto first = wanted - plain.begin(), end = last.second.base() - plain.begin();
    FAIL_CHECK("bytes differ from " << first << " to " << end << ": " << int{*other} << " for "
                                    << int{*wanted});
  }
  void CloseAll() {
    for (PlainFile& file : files_) program_.Close(file.name);
  }

 private:
  using Random = std::mt19937;

  int64_t AnswerOf(Event& event) {
    constexpr int64_t kOfFile = 0x8E, kAnother = 7;
    if (is_fair_) return 0;
    // One generator for each calling thread, so that no lock is needed. It isn't seeded from the
    // test's seed, so the failures differ from run to run.
    thread_local Random random{std::random_device{}()};
    // Of twenty answers one is slow, two are errors of different kinds and one halves the
    // requested bytes. The other sixteen do nothing special.
    const uint32_t kind = random() % 20;
    if (kind == 0) usleep(2000);
    if (kind == 3) event.Set(TarnCache_ReadData_BytesToRead, event.Int(TarnCache_ReadData_BytesToRead) / 2);
    return kind == 1 ? kOfFile : kind == 2 ? kAnother : 0;
  }
  void SetOffline(bool is_offline) { (void)program_.cache().Set(TarnCache_Property_Offline, is_offline); }

  Failure ResetErrors(const PlainFile& file) {
    const std::string backend;
    (void)program_.Do(TarnCache_Method_ResetErrors, {Address(backend)});
    return program_.Do(TarnCache_Method_ResetErrors, {Address(file.name)});
  }
  // What the backend prevents succeeds in the end.
  template <typename Call>
  void Insist(const PlainFile& file, const char* what, const Call& call) {
    Failure failure;
    // Errors are expected while the backend misbehaves, so they are reset and the call is made
    // again. With 100 microseconds between tries, it has at least half a second before it counts
    // as failed. The call must bear repetition.
    for (int i = 0; i < 5000; ++i) {
      failure = call();
      if (failure.empty()) return;
      (void)ResetErrors(file);
      usleep(100);
    }
    Complain(file.name + ": " + what + " " + failure);
  }
  void Complain(const std::string& what) {
    std::lock_guard lock(mutex_);
    // Keeps the first complaint only. It also makes the other threads stop before their next step.
    if (complaint_.empty()) complaint_ = what;
  }
  std::string Complaint() {
    std::lock_guard lock(mutex_);
    return complaint_;
  }

  // Of twenty steps eight write and nine read under the shared lock. Resizing, reopening and
  // purging get one each, and have the file to themselves.
  void Step(int thread, Random& random) {
    PlainFile& file = files_[random() % kFiles];
    const uint32_t kind = random() % 20;
    if (kind < 17) {
      std::shared_lock lock(file.shape);
      const auto stripe = static_cast<int64_t>(random() % (kLargest / kStripe / kThreads));
      // Thread 3 with stripe 2 starts at (2 * 8 + 3) * 3000 = 57000. The offset is at most 1499
      // and the count at most 1500, so it ends before 60000, where the next thread's bytes begin.
      const int64_t start = (stripe * kThreads + thread) * kStripe + static_cast<int64_t>(random() % 1500);
      const auto count = static_cast<int64_t>(1 + random() % 1500);
      return kind < 8 ? Write(file, start, count, random) : Read(file, start, count);
    }
    std::unique_lock lock(file.shape);
    if (kind == 17) return Resize(file, static_cast<int64_t>(random() % kLargest));
    if (kind == 18) return Reopen(file, random);
    Purge(file);
  }

  void Write(PlainFile& file, int64_t start, int64_t count, Random& random) {
    const std::string text(static_cast<size_t>(count), static_cast<char>('a' + random() % 26));
    Insist(file, "write", [&] {
      return program_.cache().WriteFile(file.name, start, text.data(), static_cast<int32_t>(count));
    });
    // The model follows only after the cache has accepted the write. No other thread looks at
    // these bytes meanwhile, so the delay can't be seen.
    std::ranges::copy(text, file.bytes.data() + start);  // and nothing of the string that others share
    // Raises the size but never lowers it. A failed exchange loads the newer size, and the loop
    // ends if that is large enough: of writers ending at 500 and 900, 900 remains in either order.
    for (int64_t size = file.size; size < start + count;)
      if (file.size.compare_exchange_weak(size, start + count)) break;
  }

  void Read(PlainFile& file, int64_t start, int64_t count) {
    // While the lock is held shared the size can only grow, so what is within it now stays
    // readable. A start behind the end gives a negative count and nothing to read.
    count = std::min(count, file.size - start);
    if (count <= 0) return;
    std::string text(static_cast<size_t>(count), '?');
    Insist(file, "read", [&] {
      return program_.cache().ReadFile(file.name, start, text.data(), static_cast<int32_t>(count));
    });
    // Also covers gaps that this thread never wrote but others' writes have enclosed: those have
    // to read as zeros.
    if (text == file.bytes.substr(static_cast<size_t>(start), text.size())) return;
    Complain(file.name + ": other bytes at " + std::to_string(start) + "+" + std::to_string(count));
  }

  void Resize(PlainFile& file, int64_t size) {
    constexpr int64_t kKeepsTail = 0;
    Insist(file, "resize", [&] {
      return program_.Do(TarnCache_Method_SetFileSize, {Address(file.name), Address(&size), kKeepsTail});
    });
    // Restores the rule that all behind the size is zero. If the file grows instead, the bytes
    // between the old and the new size are zero already.
    for (int64_t at = size; at < kLargest; ++at) file.bytes[static_cast<size_t>(at)] = 0;
    file.size = size;
  }

  void Reopen(PlainFile& file, Random& random) {
    // All nine combinations of the two arguments may come up. Whichever it is, no byte and no size
    // may change for who opens the file again.
    const auto flush = static_cast<int64_t>(random() % 3), purge = static_cast<int64_t>(random() % 3);
    (void)program_.Do(TarnCache_Method_CloseFileEx,
                      {Address(file.name), flush, purge});  // closed in any case
    constexpr int64_t kNoPrefetch = 0, kContext = 0;
    const int64_t size = file.size;  // the cache may have dropped it
    Insist(file, "open", [&] {
      return program_.Do(TarnCache_Method_OpenFile,
                         {Address(file.name), Address(&size), Address(&kNoPrefetch), kContext});
    });
    int64_t stored = -1;
    Insist(file, "size", [&] { return program_.cache().GetSize(file.name, &stored); });
    // The file may have been written and resized before it was closed, so this shows whether the
    // cache lost track of its length.
    if (stored != size) Complain(file.name + ": another size");
  }

  // The model stays untouched, so whatever the cache drops here must read the same afterwards.
  void Purge(PlainFile& file) {
    Insist(file, "purge", [&] { return program_.Do(TarnCache_Method_PurgeFile, {Address(file.name)}); });
  }

  Program& program_;
  const Plan& plan_;
  PlainFile files_[kFiles];
  // True outside Run, so that opening, checking and closing meet a backend that does as asked.
  std::atomic<bool> is_fair_{true};
  std::mutex mutex_;  // guards the next one
  std::string complaint_;
};

}  // namespace

TEST_CASE("a cache that many threads use behaves as plain bytes, whatever its backend does") {
  // Goes on through all plans and rounds, so that each of the 24 runs makes its own choices.
  uint32_t seed = 1;
  for (const Plan& plan : kPlans) {
    const std::string name = plan.name;
    CAPTURE(name);
    Program program({{TarnCache_Property_CacheMode, plan.cache_mode},
                     {TarnCache_Property_SerializationMode, plan.serialization_mode},
                     {TarnCache_Property_ReadingCapabilities, plan.reading},
                     {TarnCache_Property_WritingCapabilities, plan.writing},
                     {TarnCache_Property_ReadBlockSize, 65536},
                     {TarnCache_Property_WriteBlockSize, 65536},
                     {TarnCache_Property_CloseFlushDelay, 1},
                     {TarnCache_Property_FlushAfterTime, 1}});
    Work work(program, plan);
    // The second round starts from what the first one left behind, read anew after a restart. The
    // check after the loop does the same once more, without threads.
    for (int round = 0; round < 2; ++round) {
      work.OpenAll();
      CHECK(work.Run(seed++) == "");
      work.CheckAll();
      work.CloseAll();
      program.Restart();
    }
    work.OpenAll();
    work.CheckAll();
    work.CloseAll();
  }
}
