// A process that works on a cache at random, while its backend is slow, fails, answers short, and goes offline, until
// somebody kills it. What it did stands in memory that outlives it, so that the next one knows what it has to find.
#pragma once

#include <doctest/doctest.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

#include "cache_demo/cache.h"
#include "memory_drive/event.h"
#include "platform/clock/times.h"
#include "platform/files/temp_folder.h"

namespace tarn::test {

constexpr int kFiles = 20, kThreads = 4;
constexpr int kSteps = 100;            // the most that one process gets to
constexpr int64_t kLargest = 150'000;  // some blocks

struct KillPlan {
  const char* name;
  const char* key = "";
  bool stores_data_in_files = false;
  int32_t writing_capabilities = 0x2428;
  int32_t reading_capabilities = 0x418;
};

inline constexpr KillPlan kKillPlans[] = {
    {"as it comes"},
    {"with a key", "secret"},
    {"with data in files", "", true},
    {"exact pieces", "", false, 0x2808, 0x808},
    {"the whole file", "", false, 0x108, 0x108},
    {"from the start on", "", false, 0x1801, 0x801},
};

// What a session of writing puts at a position.
inline char ByteOf(uint32_t session, int64_t position) {
  uint64_t value =
      (static_cast<uint64_t>(session) << 32 | static_cast<uint64_t>(position / 7)) * 0x9E3779B97F4A7C15u;
  return static_cast<char>(value >> 56 | 1);  // never 0
}

// One file: as it was closed last, and what has been done to it since.
struct KeptFile {
  std::atomic<bool> is_closed;  // then all but the first three is over
  int64_t size;
  char bytes[kLargest];

  uint32_t first_session, session;
  int64_t smallest, largest;  // sizes since it was closed
  int64_t new_size;
  char new_bytes[kLargest];
};

struct KeptMemory {
  std::atomic<int> steps;          // of the process that runs
  std::atomic<int> reads, writes;  // proofs that something happened
  KeptFile files[kFiles];
};

class KilledProcess {
 public:
  KilledProcess(const KillPlan& plan, const std::string& folder, KeptMemory& kept, uint32_t seed)
      : plan_(plan), folder_(folder), kept_(kept), random_(seed) {
    std::thread([this] {
      for (;; usleep(5000)) clock_.Advance(100);
    }).detach();
  }

  // Never returns, but ends the process with 1 when something isn't as it was closed.
  void Run() {
    Open();
    for (int i = 0; i < kFiles; ++i) Check(i);
    if (random_() % 2 == 0) CheckWriteBack();
    is_fair_ = false;
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t)
      threads.emplace_back([this, t, seed = random_()] {
        for (std::mt19937 random(seed);;)
          Work(t + kThreads * static_cast<int>(random() % (kFiles / kThreads)), random);
      });
    for (;;) ChangeWeather();
  }

  // A last look after the last kill.
  [[noreturn]] void Finish() {
    Open();
    for (int i = 0; i < kFiles; ++i) Check(i);
    CheckWriteBack();
    Must(cache_.Close());
    _exit(0);
  }

  static std::string PathOf(const std::string& folder, int file) {
    return folder + "/backend/" + std::to_string(file);
  }

 private:
  using Random = std::mt19937;

  void Must(const Failure& failure, const std::string& what = "") const {
    if (!failure.empty()) Fail(what + " " + failure);
  }
  [[noreturn]] void Fail(const std::string& why) const {
    std::fprintf(stderr, "%s: %s\n", plan_.name, why.c_str());
    _exit(1);
  }

  void Open() {
    struct {
      int32_t property;
      int64_t value;
    } settings[] = {
        {TarnCache_Property_WritingCapabilities, plan_.writing_capabilities},
        {TarnCache_Property_ReadingCapabilities, plan_.reading_capabilities},
        {TarnCache_Property_ReadBlockSize, 65536},
        {TarnCache_Property_WriteBlockSize, 65536},
        {TarnCache_Property_CloseFlushDelay, 1},
        {TarnCache_Property_FlushAfterTime, 1},
        {TarnCache_Property_SerializationMode, static_cast<int64_t>(random_() % 4)},
        {TarnCache_Property_PurgeOnClose, random_() % 2 == 0 ? 1 : 3},
        {TarnCache_Property_PurgeDelay, static_cast<int64_t>(random_() % 2)},
    };
    for (const auto& setting : settings) Must(cache_.Set(setting.property, setting.value));
    if (plan_.stores_data_in_files)
      Must(cache_.Do(TarnCache_Method_Config, {Address("StoreDataInFiles=True")}));
    Must(cache_.Open(folder_ + "/cache", "box", plan_.key), "open");
  }

  std::string NameOf(int file) const { return "file " + std::to_string(file); }
  std::string Path(int file) const { return PathOf(folder_, file); }

  // The application's side

  static int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                         int32_t* lengths) {
    auto* self = reinterpret_cast<KilledProcess*>(static_cast<intptr_t>(user_data));
    if (event_id == TarnCache_Event_ReadData || event_id == TarnCache_Event_WriteData)
      self->Transfer(event_id == TarnCache_Event_ReadData, Event(count, values, lengths));
    return 0;
  }

  void Transfer(bool reads, Event event) {
    constexpr int64_t kFileFailure = 0x8E, kPermanentFailure = 0x8F;
    thread_local Random random(std::random_device{}());
    int64_t count = event.Int(TarnCache_ReadData_BytesToRead);
    if (count == 0) return;
    const uint32_t fate = is_fair_ ? 100 : random() % 40;
    if (!is_fair_) usleep(random() % 3000);
    if (fate == 0) return event.Answer(kFileFailure);
    if (fate == 1) return event.Answer(kPermanentFailure);
    if (fate <= 4) count = static_cast<int64_t>(random() % static_cast<uint64_t>(count));
    const int64_t position = event.Int64(TarnCache_ReadData_Position);
    const int number = std::atoi(event.Text(TarnCache_ReadData_FileId) + 5);
    const int file = open(Path(number).c_str(), O_RDWR);
    int64_t done = 0;
    if (reads) {
      done = pread(file, event.Buffer(TarnCache_ReadData_Buffer), static_cast<size_t>(count), position);
      ++kept_.reads;
    } else {
      done = pwrite(file, event.Buffer(TarnCache_WriteData_Buffer), static_cast<size_t>(count), position);
      ++kept_.writes;
    }
    close(file);
    if (!reads) CutBackend(number);
    if (!is_fair_) usleep(random() % 3000);
    event.Set(TarnCache_ReadData_BytesRead, done);
  }

  // No event tells that a file became shorter.
  void CutBackend(int file) {
    int64_t size = 0;
    Must(cache_.GetSize(NameOf(file), &size));
    if (static_cast<int64_t>(std::filesystem::file_size(Path(file))) > size)
      std::filesystem::resize_file(Path(file), static_cast<uintmax_t>(size));
  }

  void ChangeWeather() {
    usleep(10'000 + random_() % 20'000);
    (void)cache_.Set(TarnCache_Property_Offline, random_() % 4 == 0);
    ResetErrors();
  }
  void ResetErrors() {
    (void)cache_.Do(TarnCache_Method_ResetErrors, {Address("")});
    for (int i = 0; i < kFiles; ++i) (void)cache_.Do(TarnCache_Method_ResetErrors, {Address(NameOf(i))});
  }

  // Work

  Failure OpenFile(int file) {
    const std::string name = NameOf(file);
    constexpr int64_t kAsItIs = -1, kNoPrefetch = 0;
    if (cache_.Do(TarnCache_Method_OpenFile, {Address(name), Address(&kAsItIs), Address(&kNoPrefetch), 0})
            .empty())
      return {};
    const auto size =
        static_cast<int64_t>(std::filesystem::file_size(Path(file)));  // the cache doesn't know it
    return cache_.Do(TarnCache_Method_OpenFile, {Address(name), Address(&size), Address(&kNoPrefetch), 0});
  }

  void Work(int file, Random& random) {
    const std::string name = NameOf(file);
    KeptFile& kept = kept_.files[file];
    if (kept.is_closed) {
      kept.new_size = kept.smallest = kept.largest = kept.size;
      std::memcpy(kept.new_bytes, kept.bytes, kLargest);
      kept.first_session = kept.session + 1;
    }
    ++kept.session;
    kept.is_closed = false;
    Must(OpenFile(file), "open " + name);
    for (uint32_t steps = random() % 8; steps > 0; --steps) {
      usleep(random() % 2000);
      Step(file, kept, random);
      ++kept_.steps;
    }
    if (!cache_.Do(TarnCache_Method_CloseFile, {Address(name)}).empty())
      return;  // it says what failed meanwhile
    kept.size = kept.new_size;
    std::memcpy(kept.bytes, kept.new_bytes, kLargest);
    kept.is_closed = true;
    ++kept_.steps;
  }

  void Step(int file, KeptFile& kept, Random& random) {
    const std::string name = NameOf(file);
    const auto position = static_cast<int64_t>(random() % kLargest);
    const int64_t end = std::min<int64_t>(kLargest, position + 1 + static_cast<int64_t>(random() % 50'000));
    const uint32_t kind = random() % 10;
    if (kind < 5) {
      std::vector<char> bytes(static_cast<size_t>(end - position));
      for (int64_t at = position; at < end; ++at)
        bytes[static_cast<size_t>(at - position)] = ByteOf(kept.session, at);
      kept.largest = std::max(kept.largest, end);
      Must(cache_.WriteFile(name, position, bytes.data(), static_cast<int32_t>(bytes.size())),
           "write " + name);
      if (position > kept.new_size)
        std::memset(kept.new_bytes + kept.new_size, 0, static_cast<size_t>(position - kept.new_size));
      std::memcpy(kept.new_bytes + position, bytes.data(), bytes.size());
      kept.new_size = std::max(kept.new_size, end);
    } else if (kind < 7) {
      constexpr int64_t kZeros = 0;
      kept.smallest = std::min(kept.smallest, position);
      kept.largest = std::max(kept.largest, position);
      Must(cache_.Do(TarnCache_Method_SetFileSize, {Address(name), Address(&position), kZeros}),
           "resize " + name);
      if (position > kept.new_size)
        std::memset(kept.new_bytes + kept.new_size, 0, static_cast<size_t>(position - kept.new_size));
      kept.new_size = position;
      CutBackend(file);
    } else if (position < kept.new_size) {
      std::vector<char> bytes(static_cast<size_t>(std::min(end, kept.new_size) - position));
      if (!cache_.ReadFile(name, position, bytes.data(), static_cast<int32_t>(bytes.size())).empty()) return;
      if (std::memcmp(bytes.data(), kept.new_bytes + position, bytes.size()) != 0) Fail("read " + name);
    }
  }

  // Checks

  std::vector<char> Read(int file) {
    int64_t size = 0;
    Must(cache_.GetSize(NameOf(file), &size));
    std::vector<char> bytes(static_cast<size_t>(size) + 1);
    if (size > 0)
      Must(cache_.ReadFile(NameOf(file), 0, bytes.data(), static_cast<int32_t>(size)),
           "read " + NameOf(file));
    bytes.pop_back();
    return bytes;
  }

  void Check(int file) {
    KeptFile& kept = kept_.files[file];
    Must(OpenFile(file));
    const std::vector<char> bytes = Read(file);
    CutBackend(file);
    const auto size = static_cast<int64_t>(bytes.size());
    if (kept.is_closed ? size != kept.size : size < kept.smallest || size > kept.largest)
      Fail(NameOf(file) + " has " + std::to_string(size) + " bytes, not " + std::to_string(kept.size));
    if (!kept.is_closed || std::memcmp(bytes.data(), kept.bytes, bytes.size()) != 0)
      for (int64_t at = 0; at < size; ++at)
        if (!IsRight(kept, at, bytes[static_cast<size_t>(at)]))
          Fail(NameOf(file) + (kept.is_closed ? ", closed," : "") + " is wrong at " + std::to_string(at));
    Must(cache_.Do(TarnCache_Method_CloseFile, {Address(NameOf(file))}), "close");
    kept.size = size;
    std::memcpy(kept.bytes, bytes.data(), bytes.size());
    kept.is_closed = true;
    ++kept_.steps;
  }

  static bool IsRight(const KeptFile& kept, int64_t at, char byte) {
    if (at < kept.size && byte == kept.bytes[at]) return true;
    if (kept.is_closed) return false;
    if (byte == 0 && at >= kept.smallest) return true;
    for (uint32_t session = kept.first_session; session <= kept.session; ++session)
      if (byte == ByteOf(session, at)) return true;
    return false;
  }

  // When nothing waits any more, the backend has what the cache reads.
  void CheckWriteBack() {
    constexpr int64_t kWait = 0, kAtOnce = 0, kUnused = 0, kHasChanges = 1;
    for (int i = 0; i < kFiles; ++i) {
      const std::string name = NameOf(i);
      Must(OpenFile(i));
      Must(cache_.Do(TarnCache_Method_FlushFile, {Address(name), kWait, kAtOnce, kUnused}), "flush " + name);
      int64_t answer = 1;
      Must(cache_.Do(TarnCache_Method_GetFileStatus, {Address(name), kHasChanges}, &answer));
      if (answer != 0) Fail(name + " still has changes");
      const std::vector<char> bytes = Read(i);
      CutBackend(i);
      std::ifstream stream(Path(i), std::ios::binary);
      const std::vector<char> stored{std::istreambuf_iterator<char>(stream), {}};
      if (stored != bytes) Fail("the backend has another " + name);
      Must(cache_.Do(TarnCache_Method_CloseFile, {Address(name)}));
    }
  }

  const KillPlan& plan_;
  const std::string folder_;
  KeptMemory& kept_;
  Random random_;
  std::atomic<bool> is_fair_{true};
  platform::ManualClock clock_;
  Cache cache_{&OnEvent, Address(this)};
};

// Starts such a process again and again, and kills it.
class Killer {
 public:
  explicit Killer(const KillPlan& plan) : plan_(plan), kept_(Map(temp_.Host("kept"))) {
    std::filesystem::create_directory(temp_.Host("backend"));
    std::mt19937 random(1);
    for (int i = 0; i < kFiles; ++i) {
      KeptFile& file = kept_.files[i];
      file.size = static_cast<int64_t>(random() % kLargest);
      for (int64_t at = 0; at < file.size; ++at) file.bytes[at] = ByteOf(0, at);
      std::ofstream(KilledProcess::PathOf(temp_.Host(), i), std::ios::binary).write(file.bytes, file.size);
      file.is_closed = true;
    }
  }
  ~Killer() { munmap(&kept_, sizeof(KeptMemory)); }

  void Run(int kills, uint32_t seed) {
    std::mt19937 random(seed);
    for (int i = 0; i < kills; ++i) {
      kept_.steps = 0;
      const int last_step = i == kills - 1 ? kSteps : static_cast<int>(random() % kSteps);
      const pid_t child = Start(random());
      siginfo_t ended = {};
      while (kept_.steps < last_step && ended.si_pid == 0) {
        usleep(1000);
        REQUIRE(waitid(P_PID, static_cast<id_t>(child), &ended, WEXITED | WNOHANG | WNOWAIT) == 0);
      }
      usleep(random() % 20'000);
      kill(child, SIGKILL);
      int status = 0;
      REQUIRE(waitpid(child, &status, 0) == child);
      REQUIRE(WIFSIGNALED(status));
    }
    int status = 0;
    REQUIRE(waitpid(Start(0), &status, 0) > 0);
    CHECK(status == 0);
    CHECK(kept_.reads > 0);
    CHECK(kept_.writes > 0);
  }

  // In the process that is started, as its only test.
  static void BeKilled() {
    const std::string folder = std::getenv("TARN_KILL_FOLDER");
    const uint32_t seed = static_cast<uint32_t>(std::strtoul(std::getenv("TARN_KILL_SEED"), nullptr, 10));
    KeptMemory& kept = Map(folder + "/kept");
    auto& process =
        *new KilledProcess(kKillPlans[std::atoi(std::getenv("TARN_KILL_PLAN"))], folder, kept, seed);
    seed != 0 ? process.Run() : process.Finish();
  }

 private:
  static KeptMemory& Map(const std::string& path) {
    const int file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    REQUIRE(ftruncate(file, sizeof(KeptMemory)) == 0);
    void* memory = mmap(nullptr, sizeof(KeptMemory), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    REQUIRE(memory != MAP_FAILED);
    close(file);
    return *static_cast<KeptMemory*>(memory);
  }

  pid_t Start(uint32_t seed) const {
    const pid_t child = fork();
    if (child != 0) return child;
    setenv("TARN_KILL_FOLDER", temp_.Host().c_str(), 1);
    setenv("TARN_KILL_PLAN", std::to_string(&plan_ - kKillPlans).c_str(), 1);
    setenv("TARN_KILL_SEED", std::to_string(seed).c_str(), 1);
    execl("/proc/self/exe", "test", "--test-case=a process that is killed", "--no-skip", nullptr);
    _exit(1);
  }

  const KillPlan& plan_;
  platform::TempFolder temp_;
  KeptMemory& kept_;
};

}  // namespace tarn::test
