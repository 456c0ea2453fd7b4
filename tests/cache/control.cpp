// What an open cache does by itself: it writes back, and deletes what is closed and has nothing that the backend lacks.
#include <atomic>
#include <thread>

#include "program.h"

using namespace tarn;
using namespace tarn::test;

namespace {

constexpr int64_t kNone = 1, kAll = 0, kAfterDelay = 0;

void Make(Program& program, const std::string& name, bool is_changed, int64_t purge = kNone) {
  program.Store(name, "12345");
  program.Open(name, 5);
  CHECK(program.ReadAll(name) == "12345");
  if (is_changed) program.Write(name, 0, "abc");
  CHECK(program.Do(TarnCache_Method_CloseFileEx, {Address(name), kNone, purge}) == "");
}

}  // namespace

TEST_CASE("a cleanup deletes what the backend has, also after a new start") {
  Program program;
  Make(program, "clean", false);
  Make(program, "changed", true);
  Make(program, "pinned", false);
  CHECK(program.Do(TarnCache_Method_SetFilePinned, {Address("pinned"), 1}) == "");
  program.Restart();  // from here on nothing is known of the files but what the container says
  CHECK(program.Do(TarnCache_Method_StartCleanup, {kAll}) == "");
  CHECK(Await(program, [&] { return !program.cache().HasFile("clean"); }));
  program.Open("changed");
  CHECK(program.ReadAll("changed") == "abc45");
  program.Close("changed");
  CHECK(program.cache().HasFile("pinned"));

  CHECK(program.Do(TarnCache_Method_ClearCache, {false, false}) == "");
  CHECK(program.cache().HasFile("changed"));
  CHECK(program.Do(TarnCache_Method_ClearCache, {true, false}) == "");
  CHECK(!program.cache().HasFile("changed"));
}

TEST_CASE("a file that is opened or deleted just before it would be purged is no failure of the cache") {
  Program program;
  std::atomic<int> asked{0};
  program.before_purge = [&](const std::string& name) {
    if (name == "opened") program.Open(name);
    if (name == "deleted") CHECK(program.Do(TarnCache_Method_DeleteFile, {Address(name)}) == "");
    ++asked;
  };
  Make(program, "deleted", false);
  Make(program, "opened", false);
  Make(program, "other", false);
  CHECK(program.Do(TarnCache_Method_StartCleanup, {kAll}) == "");
  CHECK(Await(program, [&] { return asked >= 3 && !program.cache().HasFile("other"); }));
  CHECK(program.ReadAll("opened") == "12345");
  program.Restart();  // checks what closing answers
}

TEST_CASE("a closed file goes when its time has come, or later when what kept it is over") {
  constexpr int64_t kAndWait = 2;
  Program program({{TarnCache_Property_PurgeDelay, 20}});
  const auto await_end = [&](const char* name) {
    return Await(program, [&] { return !program.cache().HasFile(name); });
  };
  Make(program, "a", false, kAfterDelay);
  CHECK(await_end("a"));
  for (const char* name : {"changed", "clean", "pinned"})
    Make(program, name, name == std::string("changed"), kAfterDelay);
  CHECK(program.Do(TarnCache_Method_SetFilePinned, {Address("pinned"), 1}) == "");
  program.Restart();
  CHECK(await_end("clean"));
  program.clock().Advance(60'000);
  CHECK(program.Do(TarnCache_Method_SetFilePinned, {Address("pinned"), 0}) == "");
  CHECK(await_end("pinned"));
  program.Open("changed");
  CHECK(program.ReadAll("changed") == "abc45");
  CHECK(program.Do(TarnCache_Method_CloseFileEx, {Address("changed"), kAndWait, kAfterDelay}) == "");
  CHECK(await_end("changed"));
  CHECK(program.Stored("changed") == "abc45");
}

TEST_CASE("a closed file whose flush failed is written back when the backend is there again") {
  Program program({{TarnCache_Property_CloseFlushDelay, 1}, {TarnCache_Property_FlushAfterTime, 2}});
  std::atomic<int> failures{0};
  program.on_transfer = [&](bool reads, Event&) -> int64_t { return reads ? 0 : ++failures <= 3 ? 7 : 0; };
  program.Open("a", 0);
  program.Write("a", 0, "text");
  program.Close("a");
  CHECK(Await(program, [&] { return program.Stored("a") == "text"; }));
  CHECK(Await(program, [&] { return !program.HasChanges("a"); }));
  CHECK(failures == 4);
}

TEST_CASE("files that are due later go too") {
  Program program({{TarnCache_Property_PurgeDelay, 20}});
  for (const char* name : {"first", "second"}) {
    Make(program, name, false, kAfterDelay);
    program.clock().Advance(5000);
  }
  CHECK(Await(program,
              [&] { return !program.cache().HasFile("first") && !program.cache().HasFile("second"); }));
}

TEST_CASE("a cache that is too large lets go of the files unused for longest, and of no more than it must") {
  constexpr int64_t kLimit = 4, kMiB = 1 << 20;
  struct {
    int files;
    int64_t size;
    size_t stay;
  } cases[] = {{5, kMiB, 3}, {15, 10, 15}};
  for (const auto& [files, size, stay] : cases) {
    CAPTURE(size);
    Program program({{TarnCache_Property_StorageSizeLimit, kLimit}});
    std::vector<std::string> names;
    for (int i = 0; i < files; ++i) {
      names.push_back(std::to_string(10 + i));
      program.Store(names[i], std::string(static_cast<size_t>(size), 'x'));
      program.Open(names[i], size);
      program.ReadAll(names[i]);
      program.Close(names[i]);
      program.clock().Advance(2000);
    }
    names.erase(names.begin(), names.end() - static_cast<ptrdiff_t>(stay));
    std::vector<std::string> left;
    const auto list = [&] {
      left.clear();
      return program.cache().ListFiles(0, &left) == "";
    };
    CHECK(Await(program, [&] { return list() && left.size() <= stay; }));
    for (int i = 0; i < 100; ++i) program.clock().Advance(100);
    CHECK(list());
    CHECK(left == names);
  }
}

TEST_CASE("files that are used or postponed while others go for room stay, and the next ones go at once") {
  constexpr int64_t kLimit = 4, kMiB = 1 << 20;
  Program program({{TarnCache_Property_StorageSizeLimit, kLimit}});
  std::atomic<bool> has_begun{false};
  program.before_purge = [&](const std::string& name) {
    if (name == "2") program.purge_postponed = 100;
    if (has_begun.exchange(true)) return;
    program.Open("1");
    program.Close("1");
  };
  for (const char* name : {"0", "1", "2", "3", "4"}) {
    program.Store(name, std::string(kMiB, 'x'));
    program.Open(name, kMiB);
    program.ReadAll(name);
    program.Close(name);
  }
  CHECK(Await(program, [&] { return has_begun.load(); }));
  std::vector<std::string> left;
  const auto have_gone = [&] {
    left.clear();
    return program.cache().ListFiles(0, &left) == "" && left.size() <= 3;
  };
  CHECK(Await(program, have_gone, 0));
  CHECK(left == std::vector<std::string>{"1", "2", "4"});
}

TEST_CASE("an open file is written back when enough of it has changed, and not while that is postponed") {
  constexpr int64_t kBySize = 1, kMiB = 1 << 20;
  Program program({{TarnCache_Property_FlushPolicy, kBySize}, {TarnCache_Property_FlushAfterSize, 2}});
  program.flush_postponed = 100;
  for (const char* name : {"little", "much"}) {
    program.Store(name, std::string(2 * kMiB, 'a'));
    program.Open(name, 2 * kMiB);
    program.Write(name, 0, "x");  // and so a block of one MiB has changed
  }
  program.Write("much", kMiB, "x");
  CHECK(Await(program, [&] { return program.flush_postponed == 0; }));
  const uint64_t asked = platform::GetTickCount64();
  CHECK(Await(program, [&] { return !program.HasChanges("much"); }));
  CHECK(platform::GetTickCount64() - asked > 90'000);
  CHECK(program.HasChanges("little"));
  for (const char* name : {"little", "much"}) program.Close(name);
}

TEST_CASE("a file that is being written isn't written back by time") {
  Program program;
  program.Open("file", 0);
  for (int i = 0; i < 20'000; ++i) {
    program.clock().Advance(10);
    program.Write("file", 0, "x");
  }
  CHECK(program.flushes_asked == 0);
  program.Close("file");
}

TEST_CASE("what changes while a file is sent is sent half a minute later, or when it is asked for") {
  constexpr int64_t kNoPolicy = 0, kBegins = 1, kAsks = 2, kIsRunning = 2;
  for (const bool is_asked_for : {false, true}) {
    CAPTURE(is_asked_for);
    Program program({{TarnCache_Property_FlushPolicy, kNoPolicy}});
    const auto flush = [&](int64_t mode) {
      int64_t answer = 0;
      CHECK(program.Do(TarnCache_Method_FlushFile, {Address("file"), mode, 0, 0}, &answer) == "");
      return answer;
    };
    int sent = 0;
    program.on_transfer = [&](bool, Event&) -> int64_t {
      if (++sent > 1) return 0;
      program.Write("file", 0, "second");
      if (is_asked_for) flush(kBegins);
      return 0;
    };
    program.Open("file", 0);
    program.Write("file", 0, "first ");
    const uint64_t began = platform::GetTickCount64();
    flush(kBegins);
    while (flush(kAsks) == kIsRunning) std::this_thread::yield();
    CHECK(program.HasChanges("file") == !is_asked_for);
    CHECK(Await(program, [&] { return !program.HasChanges("file"); }));
    CHECK((platform::GetTickCount64() - began >= 30'000) == !is_asked_for);
    CHECK(program.Stored("file") == "second");
    program.Close("file");
  }
}

TEST_CASE("what was sent stays here until the backend has the whole file") {
  constexpr int64_t kToTheEnd = 0x1801, kNoPolicy = 0, kBegins = 1, kMiB = 1 << 20, kLimit = kMiB;
  Program program({{TarnCache_Property_WritingCapabilities, kToTheEnd},
                   {TarnCache_Property_FlushPolicy, kNoPolicy},
                   {TarnCache_Property_FileDataSizeLimit, Address(&kLimit)}});
  std::atomic<int> sent{0};
  program.before_purge = [&](const std::string& name) {
    if (sent > 0) return;
    CHECK(program.Do(TarnCache_Method_FlushFile, {Address(name), kBegins, 0, 0}) == "");
    while (sent < 3) std::this_thread::yield();
  };
  program.on_transfer = [&](bool, Event&) -> int64_t {
    if (++sent != 3) return 0;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // for what would be dropped now
    program.Write("file", 0, "new");                              // and so it is sent once more
    return 0;
  };
  program.Open("file", 0);
  program.Write("file", 0, std::string(4 * kMiB, 'a'));
  CHECK(Await(program, [&] { return sent > 0 && !program.HasChanges("file"); }));
  for (const std::string& call : program.TakeCalls()) CHECK(call.starts_with("write"));
  program.Close("file");
}

TEST_CASE("a handler's error that was reset is no failure of the cache") {
  constexpr int64_t kAccessDenied = 5;
  Program program({{TarnCache_Property_CloseFlushDelay, 1}, {TarnCache_Property_FlushAfterTime, 2}});
  std::atomic<int> failures{0};
  program.on_error = [&](bool reads) { return reads || ++failures > 1 ? 0 : kAccessDenied; };
  program.Open("a", 0);
  program.Write("a", 0, "text");
  program.Close("a");
  CHECK(Await(program, [&] { return program.flushes_asked > 1; }));  // the first one has met the error
  CHECK(program.Do(TarnCache_Method_ResetErrors, {Address("a")}) == "");
  CHECK(Await(program, [&] { return !program.HasChanges("a"); }));
  program.Restart();  // checks what closing answers
}

TEST_CASE("files with changes are known after a new start without being opened") {
  Program program;
  Make(program, "a", true);
  Make(program, "b", false);
  program.Restart();
  std::vector<std::string> names;
  constexpr int32_t kWithChanges = 1;
  CHECK(program.cache().ListFiles(kWithChanges, &names) == "");
  CHECK(names == std::vector<std::string>{"a"});
}

TEST_CASE("what waits is counted from the first moment on") {
  constexpr int kFiles = 100;
  Program program;
  for (int i = 0; i < kFiles; ++i) Make(program, std::to_string(i), true);
  for (int i = 0; i < 5; ++i) {
    program.Restart();  // and the cache's own task asks, too
    CHECK(program.Do(TarnCache_Method_RefreshStatistics, {}) == "");
    CHECK(program.cache().GetInt64(TarnCache_Property_UnflushedFileCount) == kFiles);
  }
}
