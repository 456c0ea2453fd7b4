// What becomes of a cache's files when they are closed and opened, and the cache with them.
#include "program.h"

using namespace tarn::test;

namespace {

const Settings kExactPieces = {{TarnCache_Property_ReadingCapabilities, 0x808},
                               {TarnCache_Property_WritingCapabilities, 0x2808},
                               {TarnCache_Property_CloseFlushDelay, 0}};

void CloseWithoutFlush(Program& program, const std::string& name) {
  constexpr int64_t kNone = 1;
  CHECK(program.Do(TarnCache_Method_CloseFileEx, {Address(name), kNone, kNone}) == "");
}

}  // namespace

TEST_CASE("a file is read once, and its changes wait in the container until they are written back") {
  Program program(kExactPieces);
  program.Store("a", "0123456789");
  program.Open("a", 10);
  CHECK(program.Read("a", 2, 5) == "23456");
  CHECK(program.TakeCalls().size() > 0);
  CHECK(program.Read("a", 2, 5) == "23456");
  CHECK(program.TakeCalls().empty());
  program.Write("a", 8, "abcd");
  CloseWithoutFlush(program, "a");
  CHECK(program.HasChanges("a"));

  program.Restart();
  CHECK(program.HasChanges("a"));
  program.Open("a");
  CHECK(program.ReadAll("a") == "01234567abcd");
  program.Close("a");
  CHECK(program.Stored("a") == "01234567abcd");
  CHECK(!program.HasChanges("a"));
  (void)program.TakeCalls();

  program.Restart();
  program.Open("a");
  CHECK(program.ReadAll("a") == "01234567abcd");
  CHECK(program.TakeCalls().empty());
  program.Close("a");
}

TEST_CASE("a crash leaves each file that was closed, also one that nobody wrote to") {
  Program program(kExactPieces);
  program.Open("a", 5);
  CloseWithoutFlush(program, "a");
  program.Crash();
  REQUIRE(program.cache().HasFile("a"));
  program.Open("b", 0);
  program.Write("b", 0, "new");
  CloseWithoutFlush(program, "b");
  program.Crash();
  program.Open("b");
  CHECK(program.ReadAll("b") == "new");
  program.Close("b");
}

TEST_CASE("what is purged while somebody opens the file is read anew") {
  for (const bool is_first : {false, true}) {  // since the cache was opened
    CAPTURE(is_first);
    Program program(kExactPieces);
    program.Store("a", "older");
    program.Open("a", 5);
    CHECK(program.ReadAll("a") == "older");
    program.Close("a");
    if (is_first) program.Restart();
    program.Store("a", "newer");
    std::thread purger;
    std::atomic<bool> is_purging{false};
    program.on_log = [&](const std::string& line) {
      if (line == "Purge 'a'") is_purging = true;
      if (line != "Opening file a") return;
      purger = std::thread([&] { CHECK(program.Do(TarnCache_Method_PurgeFile, {Address("a")}) == ""); });
      while (!is_purging) std::this_thread::yield();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));  // until it waits
    };
    program.SetLogLevel(4);
    program.Open("a");
    REQUIRE(purger.joinable());
    purger.join();
    program.SetLogLevel(0);
    CHECK(program.ReadAll("a") == "newer");
    program.Close("a");
  }
}

TEST_CASE("the changes of a file that can't be opened for a while are not forgotten") {
  namespace fs = std::filesystem;
  Program program(kExactPieces, "StoreDataInFiles=true");
  program.Open("a", 0);
  program.Write("a", 0, "new");
  CloseWithoutFlush(program, "a");
  fs::path data;
  for (const auto& entry : fs::directory_iterator(program.Folder()))
    if (entry.is_directory()) data = entry.path();
  const fs::path away = data.string() + " away";
  fs::rename(data, away);
  fs::create_symlink(data, data);  // neither there nor missing
  constexpr int64_t kAsItIs = -1, kNoPrefetch = 0;
  CHECK(program.Do(TarnCache_Method_OpenFile, {Address("a"), Address(&kAsItIs), Address(&kNoPrefetch), 0}) !=
        "");
  CHECK(program.Do(TarnCache_Method_ClearCache, {false, false}) == "");
  fs::remove(data);
  fs::rename(away, data);
  REQUIRE(program.cache().HasFile("a"));
  program.Open("a");
  CHECK(program.ReadAll("a") == "new");
  program.Close("a");
}
