// Names that the application gives to other files, behind the volume, while programs use them.
#include <sys/mman.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>
#include <utility>

#include "at_folder.h"

// Tests what programs see of a mounted volume when the application renames files and folders
// beneath it. MoveUntold hands a rename event straight to the volume's file handler, so the names
// change without the volume's doing, and MoveBehind then also reports the move with
// NotifyDirectoryChange. The cases mix these with ordinary calls on the mount, partly from within
// on_event, so that the change falls into the middle of an open, rename or delete. They check that
// an open descriptor stays with its old file while a name leads to what has it now. Cases with an
// AtFolder return early where Mount() fails.
static void MoveUntold(AtFolder& volume, const char* from, const char* to) {
  int64_t values[] = {Address(from), Address(to), 0, 0, 0, 0};
  int32_t lengths[std::size(values)] = {};
  volume.files.Handle(TARN_Event_RenameOrMoveFile, Event(std::size(values), values, lengths));
}

// The move is done first and told second, so that the volume finds the new state when it looks
// because of the notification. Callers within an event pass false for is_awaited, since there a
// notification is only put down for later.
static void MoveBehind(AtFolder& volume, const char* from, const char* to, bool is_awaited = true) {
  // Of the kinds of change that these cases report, this is the one with a second name; the others
  // pass an empty text there.
  constexpr int64_t kRenamed = 7;
  MoveUntold(volume, from, to);
  CHECK(volume.volume.Call(TARN_Method_NotifyDirectoryChange,
                           {Address(from), kRenamed, Address(to), is_awaited}) == 0);
}

TEST_CASE(
    "a folder that takes another's place behind the volume has its own files, also while those are open") {
  AtFolder volume;
  if (!volume.Mount()) return;
  for (const char* name : {"one", "two"}) {
    std::filesystem::create_directory(volume / name);
    std::ofstream(volume / name + "/file") << name;
  }
  // Stays open over both moves, so that the volume still has the old file in hand when its path
  // comes to mean another one.
  const int opened = open((volume / "one/file").c_str(), O_RDWR | O_CLOEXEC);
  // The name has to be free before the second folder can take it.
  MoveBehind(volume, "\\one", "\\three");
  MoveBehind(volume, "\\two", "\\one");
  // Polled, because the first look may still meet what was kept of the old folder. The checks that
  // follow aren't polled: from here on the name has to be settled.
  CHECK(IsSoon([&] { return ReadAll(volume / "one/file") == "two"; }));
  // Were this to reach the file that is still open, three/file would read "one more" below.
  std::ofstream(volume / "one/file", std::ios::app) << " more";
  CHECK(ReadAll(volume / "one/file") == "two more");
  CHECK(ReadAll(volume / "three/file") == "one");
  close(opened);
}

TEST_CASE("a file that is moved behind the volume while it is open is one with what has its new name") {
  AtFolder volume;
  if (!volume.Mount()) return;
  std::filesystem::create_directory(volume / "one");
  // O_APPEND lets each write() go to the end that the file has then. Without it the descriptor
  // would still be at 0 after 'a' came by name, and 'b' would overwrite that.
  const int opened = open((volume / "one/file").c_str(), O_CREAT | O_RDWR | O_APPEND | O_CLOEXEC, 0600);
  std::filesystem::create_directory(volume / "two");
  std::ofstream(volume / "two/file") << "another";
  // The second folder makes room first. Afterwards the open file is two/file, and "another" is in
  // three/file, where nothing may be added or read by mistake.
  MoveBehind(volume, "\\two", "\\three");
  MoveBehind(volume, "\\one", "\\two");
  std::string all;
  for (char byte = 'a'; byte < 'i'; ++byte) {
    // The eight bytes come in turn by name and by descriptor: 'a' is 97, odd, and is added by
    // name; 'b' is 98 and goes through the descriptor. Then both ways have to read "ab".
    if (byte % 2 == 0)
      CHECK(write(opened, &byte, 1) == 1);
    else
      std::ofstream(volume / "two/file", std::ios::app) << byte;
    char seen[16] = "";
    CHECK(pread(opened, seen, sizeof seen - 1, 0) >= 0);
    // Adds the byte to what is expected and compares in one step, so the check by name below
    // already has the longer text.
    CHECK(seen == (all += byte));
    CHECK(ReadAll(volume / "two/file") == all);
  }
  close(opened);
}

TEST_CASE(
    "a file that is open while its folder is moved behind the volume, and back in it, is still one file") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string one = volume / "one", file = volume / "one/file";
  std::filesystem::create_directory(one);
  const int first = open(file.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  MoveBehind(volume, "\\one", "\\two");
  // This way back goes through the mount, so here the volume does the rename itself, of a folder
  // that it had under another name when the file was opened.
  std::filesystem::rename(volume / "two", one);
  const int second = open(file.c_str(), O_RDWR | O_CLOEXEC);
  char text[4] = "";
  // Reads the empty file first, so that its size of 0 may be kept. If the volume took the two
  // descriptors for two files, the read after the write would still find nothing.
  CHECK(pread(second, text, 4, 0) == 0);
  CHECK(pwrite(first, "text", 4, 0) == 4);
  CHECK(pread(second, text, 4, 0) == 4);
  for (const int opened : {first, second}) close(opened);
}

TEST_CASE(
    "a file that was moved behind the volume while it is open is called by its new name once that is seen") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const int opened = open((volume / "one").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  MoveBehind(volume, "\\one", "\\two");
  // This look at the new name lets the volume recognize the open file there, so it has to come
  // before the write whose event is checked.
  CHECK(std::filesystem::exists(volume / "two"));
  std::string name;
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_WriteFile) name = event.Text(TARN_WriteFile_FileName);
    return false;
  };
  CHECK(write(opened, "text", 4) == 4);
  CHECK(name == "\\two");
  close(opened);
}

TEST_CASE(
    "a file that is replaced behind the volume stays so when its folder is renamed while the old one is "
    "open") {
  AtFolder volume;
  if (!volume.Mount()) return;
  std::filesystem::create_directory(volume / "one");
  // Each file holds the name that it was made under, so the text tells later which one was read: 8
  // bytes for one/file, 3 for new.
  for (const char* name : {"one/file", "new"}) std::ofstream(volume / name) << name;
  const int opened = open((volume / "one/file").c_str(), O_RDONLY | O_CLOEXEC);
  MoveBehind(volume, "\\one\\file", "\\old");
  MoveBehind(volume, "\\new", "\\one\\file");
  // Goes through the mount and takes what is in the folder along. The open file is \old by now,
  // and mustn't be taken for the two/file that comes of this.
  std::filesystem::rename(volume / "one", volume / "two");
  CHECK(ReadAll(volume / "two/file") == "new");
  char text[16] = "";
  CHECK(pread(opened, text, sizeof text - 1, 0) == 8);
  CHECK(std::string(text) == "one/file");
  close(opened);
}

TEST_CASE(
    "an open file that is replaced behind the volume just when it is renamed or deleted stays its own") {
  // Each setting is tried with a rename and with a delete. The setting alone decides whether the
  // descriptor can still write afterwards.
  const struct {
    const char* setting;
    bool is_renamed, can_write;
  } cases[] = {{"FastRenameMove=1", true, true},
               {"FastRenameMove=1", false, true},
               {"FastRenameMove=0", true, false},  // the application had it closed meanwhile
               {"FastRenameMove=0", false, false}};
  for (const auto& c : cases) {
    CAPTURE(c.setting);
    CAPTURE(c.is_renamed);
    AtFolder volume;
    REQUIRE(volume.volume.Call(TARN_Method_Config, {Address(c.setting)}) == 0);
    if (!volume.Mount()) return;
    for (const char* name : {"file", "new"}) std::ofstream(volume / name) << name;
    // From here on next holds "new", which is the text that is looked for in moved at the end.
    std::filesystem::rename(volume / "new", volume / "next");
    const int opened = open((volume / "file").c_str(), O_RDWR | O_APPEND | O_CLOEXEC);
    std::atomic<bool> is_replaced{false};
    volume.on_event = [&](int32_t event_id, Event&) {
      // Deleting an open file also begins with a rename event, so this one condition serves both
      // kinds of cases. exchange() lets the replacement happen just once, however many renames
      // follow.
      if (event_id != TARN_Event_RenameOrMoveFile || is_replaced.exchange(true)) return false;
      MoveBehind(volume, "\\file", "\\version", false);
      MoveBehind(volume, "\\next", "\\file", false);
      return false;
    };
    if (c.is_renamed)
      std::filesystem::rename(volume / "file", volume / "moved");
    else
      std::filesystem::remove(volume / "file");
    CHECK((write(opened, " more", 5) == 5) == c.can_write);
    CHECK(ReadAll(volume / "version") == (c.can_write ? "file more" : "file"));
    // For a moment the system still takes it for the open one.
    CHECK(IsSoon([&] { return ReadAll(volume / "moved") == (c.is_renamed ? "new" : ""); }));
    // With the last descriptor closed a deleted file goes for good. That has to be the one that
    // had the name when it was deleted, not the one that was opened and is now called version.
    close(opened);
    CHECK(std::filesystem::exists(volume / "version"));
  }
}

TEST_CASE("a file takes the name of one that goes behind the volume just then") {
  for (const bool is_open : {false, true}) {
    CAPTURE(is_open);
    AtFolder volume;
    const char* setting = "FastRenameMove=1";  // else the application has closed what is renamed
    REQUIRE(volume.volume.Call(TARN_Method_Config, {Address(setting)}) == 0);
    if (!volume.Mount()) return;
    for (const char* name : {"file", "old"}) std::ofstream(volume / name) << name;
    // If the files just written were still open, the round with is_open false would take the way
    // of an open file.
    volume.AwaitClosed();
    const int opened = is_open ? open((volume / "old").c_str(), O_RDONLY | O_CLOEXEC) : -1;
    std::atomic<bool> is_gone{false};
    // A target that is open is moved aside before it is replaced, and one that is closed is
    // opened. Either event is the moment at which \old has to vanish.
    const int32_t asked = is_open ? int32_t{TARN_Event_RenameOrMoveFile} : int32_t{TARN_Event_OpenFile};
    volume.on_event = [&](int32_t event_id, Event& event) {
      const bool is_next = event_id == asked && event.Text(0) == std::string("\\old");
      // Nobody tells the volume of this move. The event then goes on to the usual handler, which
      // no longer finds \old, and rename() has to succeed all the same.
      if (is_next && !is_gone.exchange(true)) MoveUntold(volume, "\\old", "\\gone");
      return false;
    };
    CHECK(rename((volume / "file").c_str(), (volume / "old").c_str()) == 0);
    CHECK(is_gone);
    CHECK(ReadAll(volume / "old") == "file");
    CHECK_FALSE(std::filesystem::exists(volume / "file"));
    char text[8] = "";
    if (is_open) CHECK(pread(opened, text, sizeof text - 1, 0) == 3);
    CHECK(text == std::string(is_open ? "old" : ""));
    close(opened);
    // The file that went away under the volume's hands mustn't be deleted as the one that was
    // replaced.
    CHECK(ReadAll(volume / "gone") == "old");
  }
}

TEST_CASE("a folder that is replaced behind the volume is the new one to all but who has the old one open") {
  // First the folder itself is open and its successor is closed to others at the top. Then a file
  // further down is open and just the inner folder is private, so the refusal has to come one
  // level deeper.
  const struct { const char *open, *is_private; } cases[] = {{"", ""}, {"/inside/file", "/inside"}};
  for (const auto& c : cases) {
    CAPTURE(c.open);
    AtFolder volume;
    // Permissions don't hold back root, so the looks are made as another user, and it takes root
    // to become one.
    if (geteuid() != 0 || !volume.Mount()) return;
    const std::string one = volume / "one", two = volume / "two";
    for (const std::string& folder : {one, two}) {
      std::filesystem::create_directories(folder + "/inside");
      std::ofstream(folder + "/inside/file") << "text";
    }
    std::filesystem::permissions(two + c.is_private, std::filesystem::perms(0700));
    const int opened = open((one + c.open).c_str(), O_RDONLY | O_CLOEXEC);
    // Comes before the moves so that a kept permission of the old folder would show in the last
    // check.
    AsUser(4321, [&] { CHECK(TryOpen(one + "/inside/file", O_RDONLY) == 0); });
    MoveBehind(volume, "\\one", "\\three");
    // The name is free between the two moves. mkdir() would fail with EEXIST if it still led to
    // the old folder, which may be open.
    CHECK(mkdir(one.c_str(), 0755) == 0);
    CHECK(rmdir(one.c_str()) == 0);
    MoveBehind(volume, "\\two", "\\one");
    AsUser(4321, [&] { CHECK(TryOpen(one + "/inside/file", O_RDONLY) == EACCES); });
    close(opened);
  }
}

TEST_CASE("who works in a folder that is replaced behind the volume doesn't change the new one") {
  for (const bool is_told : {true, false}) {
    CAPTURE(is_told);
    AtFolder volume;
    if (!volume.Mount()) return;
    for (const char* name : {"one", "two"}) {
      std::filesystem::create_directory(volume / name);
      std::ofstream(volume / name + "/file") << name;
    }
    std::ofstream(volume / "file") << "late";
    MoveBehind(volume, "\\file", "\\late");
    CHECK_FALSE(std::filesystem::exists(volume / "one/late"));  // and the system keeps that
    const int inside = open((volume / "one").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    for (const auto& [from, to] : {std::pair("\\one", "\\three"), std::pair("\\two", "\\one")})
      is_told ? MoveBehind(volume, from, to) : MoveUntold(volume, from, to);
    struct statx status;
    // With AT_STATX_FORCE_SYNC the kernel has to ask instead of answering from what it keeps. So
    // the volume can notice that the folder is another one even where it wasn't told.
    CHECK(statx(inside, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_MTIME, &status) == -1);
    CHECK(unlinkat(inside, "file", 0) == -1);
    CHECK(errno == ESTALE);
    // That one/late is missing was kept for the old folder, and mustn't hide the file that comes
    // into the new one.
    MoveBehind(volume, "\\late", "\\one\\late");
    CHECK(ReadAll(volume / "one/late") == "late");
    CHECK(ReadAll(volume / "one/file") == "two");
    close(inside);
  }
}

TEST_CASE("who comes by a name gets what has it now, also while somebody has the old folder or file open") {
  AtFolder volume;
  std::atomic<int64_t> old_folder{0};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_EnumerateDirectory || std::string_view(event.Text(0)) != "\\folder")
      return false;
    const int64_t listed = event.Int(TARN_EnumerateDirectory_FileContext);
    int64_t none = 0;
    // The first listing of \folder leaves its context here. Later ones with the same context are
    // answered as empty, and those with another one go to the real files.
    old_folder.compare_exchange_strong(none, listed);
    return old_folder == listed;  // it is empty
  };
  if (!volume.Mount()) return;
  REQUIRE(volume.volume.Call(TARN_Method_Config, {Address("UnusedMetadataLifetime=1000")}) == 0);
  for (const char* name : {"folder", "next"}) std::filesystem::create_directory(volume / name);
  for (const char* name : {"next/file", "saved", "made"}) std::ofstream(volume / name) << "old";
  const int folder = open((volume / "folder").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  const std::ifstream saved(volume / "saved"), made(volume / "made");
  // This listing sets old_folder, so it has to come before the moves.
  CHECK(std::filesystem::is_empty(volume / "folder"));
  MoveUntold(volume, "\\folder", "\\old");
  MoveUntold(volume, "\\next", "\\folder");
  MoveUntold(volume, "\\saved", "\\old\\saved");
  MoveUntold(volume, "\\made", "\\old\\made");
  // The new folder has a file. If it were listed through the old one, which is still open,
  // on_event would answer that it is empty.
  CHECK_FALSE(std::filesystem::is_empty(volume / "folder"));
  std::ofstream(volume / "saved") << "new";
  CHECK(ReadAll(volume / "old/saved") == "old");
  // O_EXCL makes this fail if the volume still believes in the file that is open and has gone to
  // \old.
  CHECK(TryOpen(volume / "made", O_CREAT | O_EXCL | O_WRONLY, 0600) == 0);
  close(folder);
}

TEST_CASE("who opens a file while it is replaced behind the volume gets the new one") {
  AtFolder volume;
  // Starts as true so that the files can be prepared undisturbed; setting it to false below arms
  // the handler for one open.
  std::atomic<bool> is_replaced{true};
  volume.on_event = [&](int32_t event_id, Event&) {
    if (event_id != TARN_Event_OpenFile || is_replaced.exchange(true)) return false;
    MoveUntold(volume, "\\file", "\\old");
    MoveUntold(volume, "\\next", "\\file");
    return false;
  };
  if (!volume.Mount()) return;
  REQUIRE(volume.volume.Call(TARN_Method_Config, {Address("UnusedMetadataLifetime=1000")}) == 0);
  for (const char* name : {"file", "next"}) std::ofstream(volume / name) << name;
  // Leaves the old text behind, which has as many bytes as the new one, so a wrong answer at the
  // end would read "file".
  CHECK(ReadAll(volume / "file") == "file");
  volume.AwaitClosed();
  is_replaced = false;
  CHECK(ReadAll(volume / "file") == "next");
}

TEST_CASE("open() gets a file that is made anew while the application looks for the old one") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string file = volume / "file";
  REQUIRE(mknod(file.c_str(), S_IFREG | 0600, 0) == 0);  // and it is closed
  constexpr int kTries = 2;                              // to write as well, and as the program wants it
  std::atomic<int> missed{0};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_OpenFile && missed < kTries) {
      ++missed;
      event.Answer(TarnConnect_Error_FileNotFound);
      return true;
    }
    // After two failed opens the volume asks whether the file is there at all. The third count
    // keeps both branches from running again, and lets the last check see that this point was
    // reached.
    if (event_id == TARN_Event_GetFileInfo && missed == kTries) {
      ++missed;
      std::thread([&] {  // not from within the event, which would only put it down for later
        constexpr int64_t kAdded = 1, kSynchronous = 1;
        CHECK(volume.volume.Call(TARN_Method_NotifyDirectoryChange,
                                 {Address("/file"), kAdded, Address(""), kSynchronous}) == 0);
      })
          .join();
    }
    return false;
  };
  CHECK(TryOpen(file, O_RDONLY) == 0);
  CHECK(missed.load() > kTries);
}

TEST_CASE("what is done to a file in hand doesn't reach the one that has taken its place") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string file = volume / "file", next = volume / "next";
  for (const bool is_open : {false, true}) {  // the old one is still there then
    CAPTURE(is_open);
    // Once nobody has the old file open, replacing it deletes it, and what is in hand leads
    // nowhere. While it is open, the same calls succeed, but on the old file.
    const int error = is_open ? 0 : ESTALE;
    std::ofstream(file) << "old";
    std::ofstream(next) << "new";
    for (const std::string& path : {file, next}) REQUIRE(chmod(path.c_str(), 0600) == 0);
    // O_PATH takes the file in hand without opening it, so this alone doesn't keep it for the
    // volume.
    const int in_hand = open(file.c_str(), O_PATH | O_CLOEXEC);
    const int opened = is_open ? open(file.c_str(), O_RDONLY | O_CLOEXEC) : -1;
    REQUIRE(rename(next.c_str(), file.c_str()) == 0);
    // Leads to the very file in hand and not to what has its name now, so calls that take a path
    // can be tried on it.
    const std::string again = "/proc/self/fd/" + std::to_string(in_hand);
    CHECK(TryOpen(again, O_RDWR) == error);
    CHECK((chmod(again.c_str(), 0666) == 0 ? 0 : errno) == error);
    CHECK((truncate(again.c_str(), 0) == 0 ? 0 : errno) == error);
    CHECK(ReadAll(file) == "new");
    CHECK((std::filesystem::status(file).permissions() == std::filesystem::perms(0600)));
    close(opened);
    close(in_hand);
  }
}

TEST_CASE("a file that was replaced while it was being opened can be mapped") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const std::string file = volume / "file", next = volume / "next";
  for (const std::string& path : {file, next}) std::ofstream(path) << "text";
  volume.AwaitClosed();  // what is open is renamed, too, before it is replaced
  std::future<void*> mapped;
  volume.on_event = [&](int32_t event_id, Event&) {
    if (event_id != TARN_Event_RenameOrMoveFile) return false;
    // Another thread has to do it, for open() may have to wait until this event is over. That is
    // also why the wait below has an end.
    mapped = std::async(std::launch::async, [&] {
      const int opened = open(file.c_str(), O_RDONLY | O_CLOEXEC);
      void* const bytes = mmap(nullptr, 4, PROT_READ, MAP_SHARED, opened, 0);
      close(opened);
      return bytes;
    });
    mapped.wait_for(std::chrono::milliseconds(200));  // for the old file's turn, under the name that it had
    return false;
  };
  CHECK(rename(next.c_str(), file.c_str()) == 0);
  void* const bytes = mapped.get();
  CHECK(bytes != MAP_FAILED);
  if (bytes != MAP_FAILED) munmap(bytes, 4);
}

TEST_CASE("a file is still opened by its other name when a folder takes the first one behind the volume") {
  AtFolder volume;
  if (!volume.Mount({TARN_Property_UseHardLinks})) return;
  std::ofstream(volume / "name") << "text";
  std::filesystem::create_hard_link(volume / "name", volume / "other");
  std::filesystem::create_directory(volume / "folder");
  MoveBehind(volume, "\\name", "\\old");
  MoveBehind(volume, "\\folder", "\\name");
  // The volume may have known the file first as \name, which is a folder by now, so it has to open
  // it by a name that still leads there.
  CHECK(ReadAll(volume / "other") == "text");
}

TEST_CASE("a file whose name goes behind the volume while it is open is still opened by its other one") {
  AtFolder volume;
  std::atomic<bool> is_gone{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    const bool is_asked = event_id == TARN_Event_GetFileInfo || event_id == TARN_Event_OpenFile;
    // Once is_gone is set, a question about \name is taken as answered with nothing filled in,
    // which means that there is no such file, and an open fails.
    if (!is_gone || !is_asked || std::string_view(event.Text(0)) != "\\name") return false;
    if (event_id == TARN_Event_OpenFile) event.Answer(TarnConnect_Error_FileNotFound);
    return true;
  };
  if (!volume.Mount({TARN_Property_UseHardLinks})) return;
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_MetadataCacheEnabled, 0, 0, 0);
  std::ofstream(volume / "name") << "text";
  std::filesystem::create_hard_link(volume / "name", volume / "other");
  const int file = open((volume / "name").c_str(), O_RDWR | O_CLOEXEC);
  CHECK(ReadAll(volume / "other") == "text");
  is_gone = true;
  CHECK(TryOpen(volume / "name", O_RDONLY) == ENOENT);
  CHECK(ReadAll(volume / "other") == "text");
  close(file);
}

TEST_CASE("a file that takes another one's name while that is being opened is one file to all") {
  using namespace tarn::platform::driver;
  ::Mounted volume;
  volume.Mount();
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_MetadataCacheEnabled, 0, 0, 0);
  VolumeFile old, replacing, opened, next;
  REQUIRE(volume.client.Open(At(u"\\file", CreateDisposition::kCreate), &old) == 0);
  old.Close();
  REQUIRE(volume.client.Open(At(u"\\new", CreateDisposition::kCreate), &replacing) == 0);
  std::atomic<bool> is_replaced{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    const bool is_asked = event_id == TARN_Event_GetFileInfo && std::string_view(event.Text(0)) == "\\file";
    if (!is_asked || is_replaced.exchange(true)) return false;
    // The answer describes the old file, and the replacing one takes the name before it is given.
    // join() makes sure that the rename is over by then.
    volume.files.Handle(event_id, event);  // the answer is old before it is given
    std::thread([&] { CHECK(replacing.Rename(u"\\file", true) == 0); }).join();
    return true;
  };
  REQUIRE(volume.client.Open(At(u"\\file", CreateDisposition::kOpen), &opened) == 0);
  REQUIRE(volume.client.Open(At(u"\\file", CreateDisposition::kOpen), &next) == 0);
  uint32_t count;
  // Written through the second descriptor, the ten bytes have to show in the size of the first,
  // which was opened in the middle of the replacement.
  CHECK(next.Write(0, std::vector<uint8_t>(10), &count) == 0);
  CHECK(opened.size() == 10);
}

TEST_CASE("who adds to a file that has just taken an open one's name behind the volume leaves that alone") {
  AtFolder volume;
  if (!volume.Mount()) return;
  // The moves aren't awaited, so the append may come before or after the kernel hears of them.
  // Several rounds give either order a chance.
  for (int i = 0; i < 20; ++i) {
    for (const char* name : {"file", "next"}) std::ofstream(volume / name) << name;
    const int opened = open((volume / "file").c_str(), O_RDONLY | O_CLOEXEC);
    MoveBehind(volume, "\\file", "\\version", false);
    MoveBehind(volume, "\\next", "\\file", false);
    std::ofstream(volume / "file", std::ios::app) << " more";
    char old[16] = "";
    // Linux 6.18 fails a read by itself now and then, while it forgets the file's pages.
    CHECK(IsSoon([&] { return pread(opened, old, sizeof old - 1, 0) >= 0; }));
    CHECK(std::string(old) == "file");
    close(opened);
    CHECK(ReadAll(volume / "file") == "next more");
    CHECK(IsSoon([&] { return std::filesystem::remove(volume / "version"); }));
  }
}
