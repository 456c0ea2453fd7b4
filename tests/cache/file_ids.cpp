// Calls name files by their ids, and ids change meanwhile: who is given one means the file that has it then.
#include <atomic>
#include <cstring>
#include <thread>
#include <utility>

#include "cache/program.h"

using namespace tarn::test;

namespace {

Failure Rename(Program& program, const char* id, const char* new_id) {
  return program.Do(TarnCache_Method_ChangeFileId, {Address(id), Address(new_id)});
}

// Takes three steps by way of \"free\", because an id that is taken is refused. Doing it twice
// puts both names back.
void Swap(Program& program) {
  CHECK(Rename(program, "one", "free") == "");
  CHECK(Rename(program, "other", "one") == "");
  CHECK(Rename(program, "free", "other") == "");
}

}  // namespace

TEST_CASE("two files that swap their names and swap back during an event are none the worse for it") {
  constexpr int64_t kDone = 0x80;
  Program program(InMode(TarnCache_Mode_WriteBack));
  program.Store("one", "1111");
  program.Open("one", 4);
  program.Open("other", 4);
  bool is_first = true;
  program.on_transfer = [&](bool reads, Event& event) -> int64_t {
    // Only the first event swaps; later ones return 0 and are left to the program's usual backend.
    if (!std::exchange(is_first, false)) return 0;
    Swap(program);  // now the event meets the other file
    // Bytes that must not end up in the file. As \"1111\" is read in the end, the cache has to
    // drop this answer and ask again.
    if (reads) std::memcpy(event.Buffer(TarnCache_ReadData_Buffer), "2222", 4);
    event.Set(TarnCache_ReadData_BytesRead, 4);
    Swap(program);
    return kDone;
  };
  CHECK(program.ReadAll("one") == "1111");
  program.Write("one", 0, "new1");
  is_first = true;
  // The first event says that it is done but stores nothing. \"new1\" gets to the backend only if
  // the cache doesn't take that as settled and sends it again.
  CHECK(program.Flush("one") == "");
  CHECK(program.Stored("one") == "new1");
  program.Close("one");
  program.Close("other");
}

TEST_CASE("who deletes or cuts a file by an id that it has no longer when its turn comes leaves it alone") {
  for (const bool deletes : {true, false}) {
    CAPTURE(deletes);
    Program program(InMode(TarnCache_Mode_WriteBack));
    program.Open("old", 0);
    program.Write("old", 0, "text");
    std::atomic<bool> is_asked{false};
    std::thread other;
    program.on_log = [&](const std::string& line) {
      // Either line shows that the other thread's call has got as far as the file. The text is
      // compared as it is logged, spelling included.
      if (line == "Deleting 'old'" || line == "File alrady exists") is_asked = true;
    };
    program.on_transfer = [&](bool, Event&) -> int64_t {
      // Only the first transfer starts the thread; a second start would replace one that is still
      // to be joined, which ends the program.
      if (other.joinable()) return 0;
      program.SetLogLevel(4);
      other = std::thread([&] {  // waits until the file is closed
        if (deletes)
          CHECK(program.Do(TarnCache_Method_DeleteFile, {Address("old")}).starts_with("0x4800000d"));
        else
          program.Open("old", 0);
      });
      while (!is_asked) std::this_thread::yield();
      // Gives the other call time to get from its log line to where it waits.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      program.SetLogLevel(0);
      // When the other call goes on, \"old\" names nothing: deleting finds no file, and opening
      // makes a new one with 0 bytes.
      CHECK(Rename(program, "old", "new") == "");
      return 0;
    };
    constexpr int64_t kAndWait = 2, kNone = 1;
    CHECK(program.Do(TarnCache_Method_CloseFileEx, {Address("old"), kAndWait, kNone}) == "");
    other.join();
    if (!deletes) program.Close("old");
    int64_t size = 0;
    CHECK(program.cache().GetSize("new", &size) == "");
    // All 4 bytes of \"text\" are there, so neither call has hit the renamed file.
    CHECK(size == 4);
  }
}

TEST_CASE("a file whose id gets a capital keeps it, where capitals don't count") {
  Program program;
  constexpr int64_t kCapitalsCount = 0;
  // The cache is first opened by Program, so it has to be closed before it can get the other
  // setting.
  const auto reopen = [&] {
    CHECK(program.cache().Close() == "");
    CHECK(program.Do(TarnCache_Method_OpenCache, {Address(""), kCapitalsCount}) == "");
  };
  const auto names = [&] {
    std::vector<std::string> list;
    CHECK(program.cache().ListFiles(0, &list) == "");
    return list;
  };
  reopen();
  program.Open("letter", 0);
  program.Write("letter", 0, "text");
  // The new id equals the old one but for the capital, and still mustn't count as taken by the
  // file itself.
  CHECK(Rename(program, "letter", "Letter") == "");
  CHECK(names() == std::vector<std::string>{"Letter"});
  // Now the file is called exactly that already, and the same call is refused.
  CHECK(Rename(program, "letter", "Letter").starts_with("0x4800000e"));
  program.Close("letter");
  reopen();
  // The capital was stored with the file, as it is still there after closing the cache.
  CHECK(names() == std::vector<std::string>{"Letter"});
  program.Open("LETTER");
  CHECK(program.ReadAll("letter") == "text");
  program.Close("letter");
}
