// What the calls on one file answer, above all those that can't be done.
#include <atomic>
#include <thread>

#include "program.h"

using namespace tarn::test;

namespace {

// Size and prefetch go as addresses of the parameters here, which are good until Do returns. An
// empty Failure means that it worked.
Failure OpenAs(Program& program, const char* name, int64_t size, int64_t prefetch = 0,
               bool is_local = false) {
  return program.Do(TarnCache_Method_OpenFileEx,
                    {Address(name), Address(&size), is_local, 0, 0, Address(&prefetch), 0});
}
Failure ResizeTo(Program& program, const char* name, int64_t size, bool keeps_tail) {
  return program.Do(TarnCache_Method_SetFileSize, {Address(name), Address(&size), keeps_tail});
}

}  // namespace

TEST_CASE("calls that can't be done say why and change nothing") {
  Program program;
  program.Store("open", "0123456789");
  program.Open("open", 10);
  // Each opening wants its own Close, so the file stays open after the first one below.
  program.Open("open");  // twice
  program.Open("closed", 0);
  // Leaves a file that the cache knows but that isn't open, which gets another code than an
  // unknown one: 0x4800000b when closed again, not 0x4800000d.
  program.Close("closed");
  REQUIRE(OpenAs(program, "local", 10, 0, true) == "");
  char bytes[10] = {};
  int64_t size = 0;
  Cache& cache = program.cache();
  // The calls are made while this table is filled, from top to bottom, and the loop below only
  // compares what they said. A new case therefore meets the state that those above it have left.
  const struct {
    const char* what;
    Failure failure;
    const char* code;
  } cases[] = {
      {"an unknown file without a size", OpenAs(program, "new", -1), "0x48000004"},
      {"a longer prefetch than the file", OpenAs(program, "new", 5, 6), "0x48000004"},
      {"a prefetch of a local file", OpenAs(program, "local", 10, -1, true), "0x48000007"},
      {"no name", OpenAs(program, "", 5), "0x48000004"},
      {"deleting an open file", program.Do(TarnCache_Method_DeleteFile, {Address("open")}), "0x4800000f"},
      {"deleting an unknown one", program.Do(TarnCache_Method_DeleteFile, {Address("new")}), "0x4800000d"},
      {"closing a closed one", program.Do(TarnCache_Method_CloseFile, {Address("closed")}), "0x4800000b"},
      {"the size of an unknown one", cache.GetSize("new", &size), "0x48000007"},
      {"resizing an unknown one", ResizeTo(program, "new", 5, false), "0x4800000d"},
      {"a local file's tail from the backend", ResizeTo(program, "local", 20, true), "0x48000007"},
      {"a name that is taken",
       program.Do(TarnCache_Method_ChangeFileId, {Address("closed"), Address("open")}), "0x4800000e"},
      {"reading behind the end", cache.ReadFile("open", 10, bytes, 1), "0x48000004"},
      {"reading beyond the end", cache.ReadFile("open", 5, bytes, 6), "0x48000004"},
      {"reading an unknown file", cache.ReadFile("new", 0, bytes, 1), "0x48000007"},
      {"writing before the start", cache.WriteFile("open", -1, bytes, 1), "0x48000004"},
      {"writing beyond what a file can have", cache.WriteFile("open", INT64_MAX, bytes, 2), "0x48000004"},
      {"writing a closed file", cache.WriteFile("closed", 0, bytes, 1), "0x4800000b"},
      {"the cache's own tag", cache.SetTag("open", 0x8000, bytes, 2), "0x48000004"},
      {"opening it twice", cache.Open("/tmp", "other"), "0x48000001"},
  };
  for (const auto& c : cases) {
    const std::string what = c.what;
    CAPTURE(what);
    // The code is the first 10 characters, \"0x\" and eight digits. What follows is text for
    // people and may change.
    CHECK(c.failure.substr(0, 10) == c.code);
  }
  // Looked at after all the calls: the refused writes haven't touched a byte, and the refused
  // openings haven't left an entry for \"new\".
  CHECK(program.ReadAll("open") == "0123456789");
  CHECK(!cache.HasFile("new"));
  program.Close("open");
  CHECK(program.Read("open", 9, 1) == "9");  // once more to close
}

TEST_CASE("a file's name, tags and pin stay with it; local files keep their bytes without a backend") {
  Program program;
  REQUIRE(OpenAs(program, "local", 5, 0, true) == "");
  // Nobody has written to it yet, so its 5 bytes are zeros.
  CHECK(program.ReadAll("local") == std::string(5, '\0'));
  // Starts within the 5 bytes and ends behind them: 3 and 3 make a file of 6.
  program.Write("local", 3, "abc");
  const int32_t number = 77;
  CHECK(program.cache().SetTag("local", 5, &number, sizeof number) == "");
  CHECK(program.Do(TarnCache_Method_SetFilePinned, {Address("local"), 1}) == "");
  CHECK(program.Do(TarnCache_Method_ChangeFileId, {Address("local"), Address("moved")}) == "");
  // From here on only the new id finds the file, also for closing what was opened by the old one.
  program.Close("moved");
  // For a local file, written bytes aren't changes that wait for a backend.
  CHECK(!program.HasChanges("moved"));

  // All that is checked from here on has to come from what the cache has stored, not from memory.
  program.Restart();
  CHECK(!program.cache().HasFile("local"));
  program.Open("moved");
  // The length is given because the text starts with zeros, at which a plain literal would end.
  CHECK(program.ReadAll("moved") == std::string("\0\0\0abc", 6));
  int32_t tag = 0;
  CHECK(program.cache().GetTag("moved", 5, &tag, sizeof tag));
  CHECK(tag == number);
  int64_t is_pinned = 0;
  CHECK(program.Do(TarnCache_Method_GetFilePinned, {Address("moved")}, &is_pinned) == "");
  CHECK(is_pinned == 1);
  program.Close("moved");
  CHECK(program.Do(TarnCache_Method_DeleteFile, {Address("moved")}) == "");
  // Over the whole test, deletion included, the backend wasn't called once.
  CHECK(program.TakeCalls().empty());
}

TEST_CASE("of two calls that give a file another id at once, one finds it gone") {
  Program program;
  program.Open("file", 5);
  const auto rename = [&](const char* id) {
    return program.Do(TarnCache_Method_ChangeFileId, {Address("file"), Address(id)});
  };
  const auto names = [&] {
    std::vector<std::string> list;
    CHECK(program.cache().ListFiles(0, &list) == "");
    return list;
  };
  std::atomic<bool> is_begun{false}, is_other_begun{false};
  std::thread other;
  Failure failure;
  program.on_log = [&](const std::string& line) {
    // Comes before the return below, since this line is logged by the second call while the first
    // one is held in its own log call.
    if (line == "Changing file ID from 'file' to 'second'") is_other_begun = true;
    // Stops only the first renaming, at the point where its properties are saved; the second one
    // passes here without starting a third.
    if (line != "\tproperties saved" || is_begun.exchange(true)) return;
    CHECK(names() == std::vector<std::string>{"file"});  // it could still fail
    CHECK(!program.cache().HasFile("first"));
    // Needs a thread of its own: the first call can't go on before this function returns, and the
    // second is to begin before that.
    other = std::thread([&] { failure = rename("second"); });
    while (!is_other_begun) std::this_thread::yield();
  };
  // The test is steered by log lines, so they are switched on just for the renaming.
  program.SetLogLevel(4);
  CHECK(rename("first") == "");
  program.SetLogLevel(0);
  REQUIRE(other.joinable());
  other.join();
  // The same code as for an unknown file: when its turn came, \"file\" was already \"first\".
  CHECK(failure.starts_with("0x4800000d"));
  CHECK(names() == std::vector<std::string>{"first"});
  CHECK(!program.cache().HasFile("second"));
  program.Close("first");
}
