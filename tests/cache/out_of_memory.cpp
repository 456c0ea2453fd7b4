// Every piece of memory that the cache takes while files are changed is refused once.
#include <chrono>
#include <stop_token>
#include <thread>

#include "cache/base/side_by_side.h"
#include "cache/base/task_pool.h"
#include "cache/program.h"
#include "refused_memory.h"

using namespace tarn;
using namespace tarn::test;

namespace {

// What has found no memory is tried again later.
class PassingTime {
 public:
  explicit PassingTime(platform::ManualClock& clock)
      : thread_([&clock](const std::stop_token& end) {
          while (!end.stop_requested()) {
            clock.Advance(100);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
          }
        }) {}

 private:
  std::jthread thread_;
};

// Whether it has succeeded. The program's own memory can run out as well.
template <typename Call>
bool Try(const Call& call) {
  try {
    return call().empty();
  } catch (const std::bad_alloc&) {
    return false;
  }
}

bool Open(Program& program, const std::string& name, int64_t size) {
  constexpr int64_t kNoPrefetch = 0;
  return Try([&] {
    return program.Do(TarnCache_Method_OpenFile, {Address(name), Address(&size), Address(&kNoPrefetch), 0});
  });
}

// Whether the file is on the disk as it was written.
bool Replace(Program& program, const std::string& name, const std::string& text) {
  constexpr int64_t kKeepSize = -1;
  if (!Open(program, name, kKeepSize)) return false;
  const bool is_written =
      Try([&] { return program.cache().WriteFile(name, 0, text.data(), static_cast<int32_t>(text.size())); });
  (void)Try([&] { return program.Flush(name); });
  return Try([&] { return program.Do(TarnCache_Method_CloseFile, {Address(name)}); }) && is_written;
}

// A file that only the backend has. False when it can't be read.
bool Fetch(Program& program, const std::string& name, std::string* text) {
  return Open(program, name, static_cast<int64_t>(text->size())) && Try([&] {
           return program.cache().ReadFile(name, 0, text->data(), static_cast<int32_t>(text->size()));
         });
}

}  // namespace

TEST_CASE("tasks that were started end, and work side by side is all done, when memory runs out") {
  constexpr uint64_t kHour = 3'600'000;
  platform::ManualClock clock;
  const PassingTime time(clock);
  bool is_over = false;
  for (int refused = 1; !is_over; ++refused) {
    CAPTURE(refused);
    const auto task = [](const std::shared_ptr<CancelToken>& token) {
      return std::make_shared<PoolTask>(TaskKind::kWriteBack, token, [](CancelToken&) { return 7; });
    };
    const auto token = std::make_shared<CancelToken>();
    const auto hastened = task(std::make_shared<CancelToken>()), cancelled = task(token);
    TaskPool& pool = TaskPool::Instance();
    std::atomic<int> done{0};

    until_refusal = refused;
    const bool is_hastened = pool.StartTask(hastened, kHour) == 0;
    const bool is_cancelled = pool.StartTask(cancelled, kHour) == 0;
    pool.Hasten(*hastened, 0);
    token->Cancel();
    const int error = RunSideBySide(5, [&](size_t) { return ++done, 0; });
    const int result = is_hastened ? hastened->Wait() : 7;
    is_over = until_refusal.exchange(0) > 0;

    CHECK(result == 7);
    if (is_cancelled) CHECK(cancelled->Wait() == CacheError::kCancelled);
    CHECK(error == 0);
    CHECK(done == 5);
  }
}

TEST_CASE("memory that runs out is an error, and loses nothing that was safe") {
  constexpr int kStep = 17;
  const std::string before(5'000, 'b'), after(9'000, 'a');
  for (int64_t mode : {TarnCache_Mode_WriteBack, TarnCache_Mode_NeverFlush, TarnCache_Mode_PassThrough,
                       TarnCache_Mode_WriteThrough}) {
    CAPTURE(mode);
    Settings settings = InMode(mode);
    settings.emplace_back(TarnCache_Property_ReadBlockSize, 4096);
    settings.emplace_back(TarnCache_Property_WriteBlockSize, 4096);
    Program program(settings);
    program.Store("remote", before);
    bool is_over = false;
    for (int refused = 1 + static_cast<int>(mode); !is_over; refused += kStep) {
      CAPTURE(refused);
      for (const char* name : {"kept", "old"}) {
        program.Open(name, 0);
        program.Write(name, 0, before);
        program.Close(name);
      }
      bool is_new = false, is_read = false;
      std::string read(before.size(), '?');
      {
        const PassingTime time(program.clock());
        until_refusal = refused;
        is_read = Fetch(program, "remote", &read);
        is_new = Replace(program, "kept", after);
        (void)Try([&] {
          return program.Do(TarnCache_Method_ChangeFileId, {Address("old"), Address("older")});
        });
        (void)Try([&] { return program.Do(TarnCache_Method_DeleteFile, {Address("older")}); });
        is_over = until_refusal.exchange(0) > 0;
        program.Crash();
      }
      if (is_read) CHECK(read == before);
      program.Open("kept");
      const std::string text = program.ReadAll("kept");
      program.Close("kept");
      if (is_new || is_over) CHECK(text == after);
      CHECK(text.find_first_not_of("ab") == std::string::npos);
      CHECK(text.size() >= before.size());
    }
  }
}

TEST_CASE("what is written while its piece is sent arrives, also when there is no memory to queue it") {
  bool is_over = false;
  for (int refused = 1; !is_over; ++refused) {
    CAPTURE(refused);
    Program program(InMode(TarnCache_Mode_WriteBack));
    program.Open("file", 0);
    program.Write("file", 0, "first text");
    bool is_first = true;
    program.on_transfer = [&](bool, Event&) -> int64_t {
      if (!std::exchange(is_first, false)) return 0;
      until_refusal = refused;
      (void)Try([&] { return program.cache().WriteFile("file", 6, "word", 4); });
      is_over = until_refusal.exchange(0) > 0;
      return 0;
    };
    if (program.Flush("file") == "") CHECK(program.Stored("file") == program.ReadAll("file"));
    program.Crash();
  }
}
