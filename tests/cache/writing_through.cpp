// The modes in which the backend has every byte at once.
#include <atomic>
#include <thread>
#include <utility>

#include "cache/program.h"

using namespace tarn::test;

TEST_CASE("a write passes through, with zeros before it where the file grows") {
  for (const int64_t mode : {TarnCache_Mode_PassThrough, TarnCache_Mode_WriteThrough}) {
    CAPTURE(mode);
    Program program(InMode(mode));
    program.Open("file", 0);
    program.Write("file", 0, "one");
    program.Write("file", 5, "two");
    CHECK(program.Stored("file") == std::string("one\0\0two", 8));
    CHECK(program.TakeCalls() == std::vector<std::string>{"write 0+3 100", "write 3+2 1", "write 5+3 1"});
    CHECK(program.ReadAll("file") == std::string("one\0\0two", 8));

    program.on_transfer = [](bool, Event&) -> int64_t { return TarnCache_Result_FileFailed; };
    CHECK(program.cache().WriteFile("file", 8, "more", 4).starts_with("0x48000006"));
    program.on_transfer = nullptr;
    int64_t size = 0;
    CHECK(program.cache().GetSize("file", &size) == "");
    CHECK(size == 8);
    program.TakeCalls();
    program.Close("file");
    const std::vector<std::string> last = program.TakeCalls();
    if (mode == TarnCache_Mode_PassThrough)
      CHECK(last == std::vector<std::string>{"read 0+0 200", "write 0+0 200"});
  }
}

TEST_CASE("after a write that failed on its way the file is what the backend has") {
  for (const int64_t mode : {TarnCache_Mode_PassThrough, TarnCache_Mode_WriteThrough}) {
    CAPTURE(mode);
    Program program(InMode(mode));
    program.Store("file", "0123456789");
    program.Open("file", 10);
    CHECK(program.ReadAll("file") == "0123456789");
    program.on_transfer = [&](bool reads, Event&) -> int64_t {
      if (reads) return 0;
      program.Store("file", "01ab456789");
      return TarnCache_Result_Failed;
    };
    CHECK(program.cache().WriteFile("file", 2, "abcd", 4).starts_with("0x48000006"));
    CHECK(program.ReadAll("file") == "01ab456789");
    CHECK(!program.HasChanges("file"));
    program.Close("file");
  }
}

TEST_CASE("what passed through the cache is not hidden by what it had before") {
  Program program(InMode(TarnCache_Mode_WriteBack));
  program.Store("file", "0123456789");
  program.Open("file", 10);
  CHECK(program.ReadAll("file") == "0123456789");
  program.Close("file");
  program.Restart(InMode(TarnCache_Mode_PassThrough));
  program.Open("file");
  program.Write("file", 2, "new");
  program.Resize("file", 8);
  program.Close("file");
  program.Restart(InMode(TarnCache_Mode_WriteBack));
  program.Open("file");
  CHECK(program.ReadAll("file") == "01new567");
  program.Close("file");
}

TEST_CASE("a crash after a write leaves nothing older than the backend has") {
  Program program(InMode(TarnCache_Mode_WriteThrough));
  program.Store("file", "0123");
  program.Open("file", 4);
  CHECK(program.ReadAll("file") == "0123");
  program.Close("file");
  program.Restart();
  program.Open("file");
  program.Write("file", 1, "abcd");
  program.Crash();
  program.Open("file");
  CHECK(program.ReadAll("file") == "0abcd");
  CHECK(program.Flush("file") == "");
  CHECK(program.Stored("file") == "0abcd");
  program.Close("file");
}

TEST_CASE("what waited for the backend is written when it is written through from now on") {
  Program program(InMode(TarnCache_Mode_WriteBack));
  program.Open("file", 0);
  program.Write("file", 0, "waits");
  program.Close("file");
  program.Restart(InMode(TarnCache_Mode_WriteThrough));
  CHECK(program.Stored("file") == "");
  program.Open("file");
  CHECK(program.Flush("file") == "");
  CHECK(program.Stored("file") == "waits");
  CHECK(!program.HasChanges("file"));
  program.Close("file");
}

TEST_CASE("what is written through during a flush is at the backend when the file is closed") {
  Program program(InMode(TarnCache_Mode_WriteBack));
  program.Open("file", 0);
  program.Write("file", 0, "older");
  program.Close("file");
  program.Restart(InMode(TarnCache_Mode_WriteThrough));
  program.Open("file");
  std::atomic<int> calls{0};
  program.on_transfer = [&](bool, Event&) -> int64_t {
    if (++calls > 1) return 0;
    program.Write("file", 0, "newer");  // and then the older bytes arrive
    calls = 10;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // so that the file is being closed
    return 0;
  };
  constexpr int64_t kBegin = 1, kAndWait = 2, kNone = 1;
  CHECK(program.Do(TarnCache_Method_FlushFile, {Address("file"), kBegin, 0, 0}) == "");
  while (calls < 10) std::this_thread::yield();
  CHECK(program.Do(TarnCache_Method_CloseFileEx, {Address("file"), kAndWait, kNone}) == "");
  CHECK(program.Stored("file") == "newer");
}

TEST_CASE("nothing is written through of a local file, which has no backend") {
  for (const int64_t mode : {TarnCache_Mode_PassThrough, TarnCache_Mode_WriteThrough}) {
    CAPTURE(mode);
    Program program(InMode(mode));
    REQUIRE(program.OpenLocal("local", 0) == "");
    program.Write("local", 0, "here");
    program.Resize("local", 6);
    program.Close("local");
    program.Restart();
    program.Open("local");
    CHECK(program.ReadAll("local") == std::string("here\0\0", 6));
    program.Close("local");
    CHECK(program.TakeCalls().empty());
  }
}

TEST_CASE("what was written through is the backend's from then on") {
  Program program(InMode(TarnCache_Mode_WriteThrough));
  program.Store("file", "0123");
  program.Open("file", 4);
  CHECK(program.ReadAll("file") == "0123");
  program.Write("file", 1, "abcd");
  CHECK(!program.HasChanges("file"));
  CHECK(program.ReadAll("file") == "0abcd");
  program.Close("file");
  program.Store("file", "newer");
  CHECK(program.Do(TarnCache_Method_PurgeFile, {Address("file")}) == "");
  program.Restart(InMode(TarnCache_Mode_WriteBack));
  program.Open("file", 5);
  CHECK(program.ReadAll("file") == "newer");
  program.Close("file");
  CHECK(program.Stored("file") == "newer");
}

TEST_CASE("a file that gets another id while it passes through is read and written under that") {
  const struct {
    int64_t mode;
    bool reads;
  } cases[] = {
      {TarnCache_Mode_PassThrough, true},
      {TarnCache_Mode_PassThrough, false},
      {TarnCache_Mode_WriteThrough, false},
  };
  for (const auto& c : cases) {
    CAPTURE(c.mode);
    CAPTURE(c.reads);
    Program program(InMode(c.mode));
    program.Store("old", "of another");  // which took its name
    program.Store("new", "0123456789");
    program.Open("old", 10);
    program.RenameAtTransfer("old", "new");
    if (c.reads)
      CHECK(program.Read("old", 2, 2) == "23");
    else
      program.Write("old", 2, "ab");
    CHECK(program.Stored("new") == (c.reads ? "0123456789" : "01ab456789"));
    program.Close("new");
  }
}

TEST_CASE("a block doesn't go while the backend is given other bytes for it") {
  Settings settings = InMode(TarnCache_Mode_WriteThrough);
  constexpr int64_t kOneBlock = 1;
  settings.emplace_back(TarnCache_Property_FileDataSizeLimit, Address(&kOneBlock));
  Program program(settings);
  int64_t block_size = 0;
  REQUIRE(program.Do(TarnCache_Method_Config, {Address("BlockSize")}, &block_size) == "");
  block_size = std::stoll(reinterpret_cast<const char*>(static_cast<intptr_t>(block_size)));
  program.Store("file", std::string(static_cast<size_t>(block_size) + 9, 'x'));
  program.Open("file", block_size + 9);
  CHECK(program.ReadAll("file") == program.Stored("file"));
  std::atomic<int> asked{0};
  program.before_purge = [&](const std::string&) { ++asked; };
  program.on_transfer = [&](bool reads, Event&) -> int64_t {
    if (reads) return 0;
    for (int i = 0; i < 50 && asked < 2; ++i) {
      program.clock().Advance(1000);
      CHECK(program.Read("file", block_size, 9) == "xxxxxxxxx");  // the other one was used last
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    CHECK(program.Read("file", 0, 4) == "xxxx");
    std::string taken = program.Stored("file");
    program.Store("file", taken.replace(0, 2, "ab"));
    return TarnCache_Result_Failed;
  };
  CHECK(program.cache().WriteFile("file", 0, "abcd", 4) != "");
  CHECK(program.Read("file", 0, 4) == "abxx");
  program.Close("file");
}

TEST_CASE("nobody sees a file grow before the backend has its bytes") {
  Program program(InMode(TarnCache_Mode_WriteThrough));
  program.Store("file", "0123456789");
  program.Open("file", 10);
  program.Resize("file", 2);  // no event tells of it
  program.on_transfer = [&](bool reads, Event&) -> int64_t {
    int64_t size = 0;
    CHECK(program.cache().GetSize("file", &size) == "");
    if (!reads) CHECK(size == 2);
    return 0;
  };
  program.Write("file", 8, "new");
  CHECK(program.Stored("file") == std::string("01\0\0\0\0\0\0new", 11));
  CHECK(program.ReadAll("file") == program.Stored("file"));
  program.Close("file");
}

TEST_CASE("of two who write through to one file none cuts off what the other adds, nor does a handler") {
  for (const int64_t mode : {TarnCache_Mode_PassThrough, TarnCache_Mode_WriteThrough}) {
    CAPTURE(mode);
    Program program(InMode(mode));
    program.Open("file", 0);
    program.Write("file", 0, "1111");
    std::thread other;
    std::atomic<bool> is_begun{false}, is_other_here{false};
    program.on_transfer = [&](bool reads, Event& event) -> int64_t {
      if (event.Int64(TarnCache_WriteData_Position) == 4) is_other_here = true;
      if (reads || is_begun.exchange(true)) return 0;
      other = std::thread([&] { program.Write("file", 4, "3333"); });
      for (int i = 0; i < 50 && !is_other_here; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      CHECK(!is_other_here);
      program.Write("file", 0, "2222");
      return 0;
    };
    program.Write("file", 0, "2222");
    other.join();
    CHECK(program.Stored("file") == "22223333");
    program.Close("file");
  }
}

TEST_CASE("a file can be cut while others write through to it all the time") {
  constexpr int kMostWrites = 5'000;
  Program program(InMode(TarnCache_Mode_WriteThrough));
  program.Open("file", 8);
  std::atomic<bool> is_cut{false};
  std::atomic<int> writes{0};
  program.on_transfer = [&](bool, Event&) -> int64_t {
    std::this_thread::sleep_for(std::chrono::microseconds(200));  // so that there is always one on its way
    return ++writes, 0;
  };
  std::vector<std::thread> writers;
  for (int i = 0; i < 3; ++i)
    writers.emplace_back([&] {
      while (!is_cut && writes < kMostWrites) program.Write("file", 0, "text");
    });
  while (writes < 10) std::this_thread::yield();
  program.Resize("file", 6);
  is_cut = true;
  for (std::thread& writer : writers) writer.join();
  CHECK(writes < kMostWrites);
  program.Close("file");
}
