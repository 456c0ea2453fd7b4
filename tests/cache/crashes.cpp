// What a kill at a bad moment leaves of a file.
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <list>

#include "cache/program.h"
#include "remote_drive/local_files.h"

using namespace tarn;
using namespace tarn::test;

namespace {

constexpr int64_t kBegins = 1, kLater = 30, kUnused = 0;

Failure BeginFlush(Program& program, const std::string& name) {
  return program.Do(TarnCache_Method_FlushFile, {Address(name), kBegins, kLater, kUnused});
}

std::atomic<int> flushes{0};
std::atomic<bool> refuses_flushes{false};
std::function<void()> before_flush;  // changes while nothing else flushes

}  // namespace

extern "C" int fdatasync(int file) {  // the library's calls come here
  ++flushes;
  if (before_flush != nullptr) before_flush();
  if (refuses_flushes) {
    constexpr timespec kLongAgo[2] = {};
    futimens(file, kLongAgo);  // to see whether it is written after that
    return errno = EIO, -1;
  }
  return static_cast<int>(syscall(SYS_fdatasync, file));
}

TEST_CASE("what a kill has left unflushed outside the container is safe before anybody sees it") {
  Program program({}, "StoreDataInFiles=True");
  program.Open("file", 0);
  program.Write("file", 0, "text");
  CHECK(BeginFlush(program, "file") == "");
  program.Write("file", 0, std::string(100'000, 'm'));  // which no save follows
  program.Crash();
  program.Open("file");
  const int before = flushes;
  CHECK(program.ReadAll("file") == "mmmm");
  CHECK(flushes > before);
  program.Close("file");
}

TEST_CASE("what was written through behind the end of a file stays there") {
  for (const int64_t mode : {TarnCache_Mode_PassThrough, TarnCache_Mode_WriteThrough}) {
    CAPTURE(mode);
    Program program(InMode(mode));
    program.Store("file", "0123");
    program.Open("file", 4);
    program.Write("file", 4, "5678");
    program.Crash();
    program.Open("file");
    program.Write("file", 0, "a");  // and the backend hears the size
    CHECK(program.Stored("file") == "a1235678");
    program.Close("file");
  }
}

TEST_CASE("a kill while bytes are written through leaves none that are older than the backend's") {
  for (const int64_t mode : {TarnCache_Mode_PassThrough, TarnCache_Mode_WriteThrough}) {
    CAPTURE(mode);
    Program program(InMode(TarnCache_Mode_WriteBack));
    program.Store("file", "0123456789");
    program.Open("file", 10);
    CHECK(program.ReadAll("file") == "0123456789");
    program.Close("file");
    program.Restart(InMode(mode));
    program.Open("file");
    program.on_transfer = [&](bool reads, Event&) -> int64_t {
      if (reads) return 0;
      program.Store("file", "01abcd6789");
      program.TakeSnapshot();
      return 0;
    };
    program.Write("file", 2, "abcd");
    program.on_transfer = nullptr;
    program.Crash();
    program.Open("file");
    CHECK(program.ReadAll("file") == "01abcd6789");
    program.Close("file");
  }
}

TEST_CASE("what is written through right after a flush isn't undone by a kill") {
  for (const bool are_zeros : {false, true}) {
    CAPTURE(are_zeros);
    Program program(InMode(TarnCache_Mode_WriteBack));
    program.Open("file", 0);
    if (are_zeros)
      program.Resize("file", 5);
    else
      program.Write("file", 0, "older");
    program.Close("file");
    program.Restart(InMode(TarnCache_Mode_WriteThrough));
    program.Open("file");
    CHECK(program.Flush("file") == "");
    program.Write("file", 0, "newer");
    program.Crash();
    program.Open("file");
    CHECK(program.Flush("file") == "");
    CHECK(program.Stored("file") == "newer");
    CHECK(program.ReadAll("file") == "newer");
    program.Close("file");
  }
}

TEST_CASE("what is read while other bytes are written through isn't kept by a kill") {
  Program program(InMode(TarnCache_Mode_WriteThrough));
  program.Store("file", "0123456789");
  program.Open("file", 10);
  program.on_transfer = [&](bool reads, Event&) -> int64_t {
    if (reads) return 0;
    CHECK(program.ReadAll("file") == "0123456789");
    CHECK(BeginFlush(program, "file") == "");
    program.Store("file", "01abcd6789");
    program.TakeSnapshot();
    return 0;
  };
  program.Write("file", 2, "abcd");
  program.on_transfer = nullptr;
  program.Crash();
  program.Open("file");
  CHECK(program.ReadAll("file") == "01abcd6789");
  program.Close("file");
}

TEST_CASE("what others replaced at the backend stays replaced after a kill") {
  Program program;
  program.Store("file", "older");
  program.Open("file", 5);
  CHECK(program.ReadAll("file") == "older");
  CHECK(BeginFlush(program, "file") == "");
  program.Store("file", "newer");
  program.Resize("file", 0);
  program.Resize("file", 5, true);
  CHECK(program.ReadAll("file") == "newer");  // the same bytes are here as were saved
  CHECK(BeginFlush(program, "file") == "");
  program.Crash();
  program.Open("file");
  CHECK(program.ReadAll("file") == "newer");
  program.Close("file");
}

TEST_CASE("a kill doesn't leave an old size with what came after the new one") {
  const auto tag = [](Program& program) { return program.cache().SetTag("old", 1, "new", 3); };
  const auto rename = [](Program& program) {
    return program.Do(TarnCache_Method_ChangeFileId, {Address("old"), Address("new")});
  };
  struct {
    std::function<Failure(Program& program)> note;  // of a version that the application knows by then
    const char* name;
    bool is_cut_before;
  } cases[] = {{tag, "old", false}, {rename, "new", false}, {nullptr, "old", true}};
  for (const auto& c : cases) {
    CAPTURE(&c - cases);
    Program program;
    program.Open("old", 4);
    program.Close("old");
    program.Open("old");
    if (c.is_cut_before) program.Resize("old", 0);
    program.Resize("old", 8, true);
    if (c.note != nullptr) CHECK(c.note(program) == "");
    program.Crash();
    int64_t size = 0;
    CHECK(program.cache().GetSize(c.name, &size) == "");
    CHECK(size == 8);
    CHECK(!program.HasChanges(c.name));
  }
}

TEST_CASE(
    "a drive that is killed while it follows the remote never takes what it has by then for the remote's") {
  const auto answer = [](int64_t, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths) {
    Event event(count, values, lengths);
    if (event_id == TarnCache_Event_ReadData)
      event.Set(TarnCache_ReadData_BytesRead, event.Int(TarnCache_ReadData_BytesToRead));
    return 0;
  };
  const std::string letter = "/letter";
  platform::TempFolder place;
  std::filesystem::create_directory(place.Host("names"));
  std::ofstream(place.Host("names/letter")) << "older";
  LocalFiles files(place.Host(), answer, 0);
  REQUIRE(files.Start(true) == "");
  REQUIRE(files.Open(letter) == 0);
  struct stat there;
  REQUIRE(files.Look(letter, &there) == 0);
  there.st_size = 9;
  ++there.st_mtim.tv_sec;

  std::mutex mutex;
  std::list<platform::TempFolder> kills;
  before_flush = [&] {
    const std::lock_guard lock(mutex);
    kills.emplace_back();
    std::filesystem::copy(place.Host(), kills.back().Host(), std::filesystem::copy_options::recursive);
  };
  CHECK(files.Follow(letter, there, [] {}) == 0);
  files.Close(letter);
  CHECK(files.cache().Close() == "");
  before_flush = nullptr;
  CHECK(kills.size() > 2);
  for (const platform::TempFolder& kill : kills) {
    LocalFiles left(kill.Host(), answer, 0);
    REQUIRE(left.Start(true) == "");
    int64_t size = 0;
    CHECK(left.cache().GetSize(letter, &size) == "");
    CHECK((size == 5 || size == 9 || left.WasFollowing(letter)));
    CHECK(left.cache().Close() == "");
  }
}

TEST_CASE("a flush leaves its bytes in the container, also where no backend gets them or not yet") {
  struct {
    const char* what;
    int64_t mode;
    bool is_local;
  } cases[] = {{"a local file", TarnCache_Mode_WriteBack, true},
               {"never written back", TarnCache_Mode_NeverFlush, false},
               {"begins", TarnCache_Mode_WriteBack, false}};
  for (const auto& c : cases) {
    const std::string what = c.what;
    CAPTURE(what);
    Program program(InMode(c.mode));
    if (c.is_local)
      REQUIRE(program.OpenLocal("file", 0) == "");
    else
      program.Open("file", 0);
    program.Write("file", 0, "text");
    CHECK(BeginFlush(program, "file") == "");
    program.Crash();
    program.Open("file");
    CHECK(program.ReadAll("file") == "text");
    program.Close("file");
  }
}

TEST_CASE("nothing counts as saved any more once the disk has lost a flush") {
  for (const char* config : {"StoreDataInFiles=False", "StoreDataInFiles=True"}) {
    CAPTURE(config);
    Program program({{TarnCache_Property_Offline, 1}}, config);
    program.Open("file", 0);
    program.Write("file", 0, "older");
    CHECK(BeginFlush(program, "file") == "");
    program.Write("file", 0, "newer");
    refuses_flushes = true;
    CHECK(BeginFlush(program, "file") != "");
    CHECK(BeginFlush(program, "file") != "");
    refuses_flushes = false;
    CHECK(BeginFlush(program, "file") != "");
    // What the system has forgotten has to be dirty again: the next process sees it, and flushes it.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(program.Folder())) {
      struct stat status;
      CHECK(stat(entry.path().c_str(), &status) == 0);
      if (entry.path().filename() != "box") CHECK(status.st_mtim.tv_sec > 0);
    }
    program.Crash();
  }
}

TEST_CASE(
    "the backend gets nothing that a failed container can't keep: it would come back older from there") {
  constexpr int64_t kWaits = 2, kNoPurge = 1, kLarger = 8, kZeros = 0;
  const std::string name = "file", older = "older", newer = "newer";
  const auto write = [&](Program& program) { return program.cache().WriteFile(name, 0, newer.data(), 5); };
  struct {
    int64_t mode;
    std::function<Failure(Program& program)> send;
  } cases[] = {
      {TarnCache_Mode_WriteBack, [&](Program& program) { return program.Flush(name); }},
      {TarnCache_Mode_WriteBack,
       [&](Program& program) {
         const Failure failure = program.Do(TarnCache_Method_CloseFileEx, {Address(name), kWaits, kNoPurge});
         program.Open(name);
         return failure;
       }},
      {TarnCache_Mode_WriteThrough, write},
      {TarnCache_Mode_WriteThrough,
       [&](Program& program) {
         return program.Do(TarnCache_Method_SetFileSize, {Address(name), Address(&kLarger), kZeros});
       }},
  };
  for (const auto& c : cases) {
    CAPTURE(&c - cases);
    const bool writes_back = c.mode == TarnCache_Mode_WriteBack;
    Program program(InMode(c.mode));
    program.Store(name, older);
    program.Open(name, 5);
    CHECK(program.ReadAll(name) == older);
    CHECK(BeginFlush(program, name) == "");
    program.Open("other", 0);
    if (writes_back) CHECK(write(program) == "");
    refuses_flushes = true;
    CHECK((program.cache().WriteFile("other", 0, "text", 4) == "") == writes_back);
    if (writes_back) CHECK(BeginFlush(program, "other") != "");
    refuses_flushes = false;
    CHECK(c.send(program) != "");
    CHECK(program.Stored(name) == older);
    if (writes_back) CHECK(program.ReadAll(name) == newer);
    program.Crash();
    program.Open(name);
    CHECK(program.ReadAll(name) == older);
    program.Close(name);
  }
}

TEST_CASE("a kill brings no deleted file back") {
  for (const bool is_in_memory : {true, false}) {  // where it waits for its flush
    CAPTURE(is_in_memory);
    Program program;
    program.Open("file", 0);
    program.Write("file", 0, "text");
    program.Close("file");
    if (!is_in_memory) program.Restart();
    CHECK(program.Do(TarnCache_Method_DeleteFile, {Address("file")}) == "");
    program.Crash();
    int64_t exists = 1;
    CHECK(program.Do(TarnCache_Method_FileExists, {Address("file")}, &exists) == "");
    CHECK(exists == 0);
  }
}

TEST_CASE("a file outside the container whose block is gone has nothing that a new one could show") {
  constexpr auto kCopy = std::filesystem::copy_options::recursive;
  platform::TempFolder data;
  Program program({}, "StoreDataInFiles=True");
  REQUIRE(program.OpenLocal("file", 0) == "");
  program.Write("file", 0, "0123456789");
  program.Close("file");
  std::filesystem::copy(program.Folder(), data.Host(), kCopy);
  program.Open("file");
  program.Resize("file", 0);
  program.Close("file");
  std::filesystem::remove(data.Host("box"));
  std::filesystem::copy(data.Host(), program.Folder(), kCopy);  // as if a kill had left it
  program.Open("file");
  program.Write("file", 9, "x");
  program.Close("file");
  program.Open("file");
  CHECK(program.ReadAll("file") == std::string(9, '\0') + "x");
  program.Close("file");
}

TEST_CASE("what others cut off outside the container isn't taken for zeros after a kill") {
  const std::string text(3000, 'a');
  for (const int left : {0, 100}) {
    CAPTURE(left);
    Program program(InMode(TarnCache_Mode_WriteBack), "StoreDataInFiles=True");
    program.Store("file", text);
    program.Open("file", 3000);
    CHECK(program.ReadAll("file") == text);
    program.Close("file");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(program.Folder()))
      if (entry.is_regular_file() && entry.path().filename() != "box")
        std::filesystem::resize_file(entry.path(), left);
    program.Open("file");
    CHECK(program.Read("file", 2000, 10) == text.substr(0, 10));
    program.Crash();
    program.Open("file");
    CHECK(program.ReadAll("file") == text);
    program.Close("file");
  }
}

TEST_CASE("a file that was being overwritten isn't taken for what the backend has") {
  for (const int64_t size : {0, 4}) {
    CAPTURE(size);
    Program program(InMode(TarnCache_Mode_WriteBack));
    program.Store("file", "old text");
    program.Open("file", 8);
    program.Resize("file", size);
    program.Write("file", size, "new");
    program.Crash();
    CHECK(program.HasChanges("file"));
    program.on_transfer = [&](bool reads, Event& event) -> int64_t {
      if (!reads)
        program.Store("file", program.Stored("file").substr(0, event.Int(TarnCache_WriteData_FileSize)));
      return 0;
    };
    program.Open("file");
    CHECK(program.Flush("file") == "");
    CHECK(program.Stored("file") == std::string("old text", size));
    CHECK(program.ReadAll("file") == program.Stored("file"));
    CHECK(!program.HasChanges("file"));
    program.Close("file");
    program.Restart();
    CHECK(!program.HasChanges("file"));
  }
}
