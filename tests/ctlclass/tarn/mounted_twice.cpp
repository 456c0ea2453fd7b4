// One volume in two folders: what happens in one is seen in the other.
#include <dirent.h>
#include <linux/capability.h>
#include <sys/file.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <future>

#include "at_folder.h"

namespace fs = std::filesystem;

namespace {

struct Twice : AtFolder {
  std::string other = folder.Host("other");

  bool Mount() { return AtFolder::Mount() && MountAgain(); }
  bool MountAgain() { return AtFolder::MountAgain(other); }
};

}  // namespace

TEST_CASE("appends through two folders all stay") {
  Twice volume;
  if (!volume.Mount()) return;
  std::ofstream first(volume.at + "/log", std::ios::app), second(volume.other + "/log", std::ios::app);
  first << "a1 " << std::flush;
  first << "a2 " << std::flush;
  second << "b1 " << std::flush;
  first << "a3" << std::flush;
  for (const std::string& at : {volume.at, volume.other}) CHECK(ReadAll(at + "/log") == "a1 a2 b1 a3");
  fs::resize_file(volume.at + "/log", 2);
  CHECK(ReadAll(volume.other + "/log") == "a1");
}

TEST_CASE("who asks for a file's end hears what the other folder's program has just added") {
  Twice volume;
  if (!volume.Mount()) return;
  const int here = open((volume.at + "/log").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  const int there = open((volume.other + "/log").c_str(), O_RDWR | O_CLOEXEC);
  for (off_t end = 0, missed = 0; end < 500 && missed == 0; ++end) {
    REQUIRE(write(here, ".", 1) == 1);
    missed = end + 1 - lseek(there, 0, SEEK_END);
    CHECK(missed == 0);
  }
  for (const int opened : {here, there}) close(opened);
}

TEST_CASE("what is added to a routed file through two folders at once all stays") {
  constexpr int kLines = 5000;
  Twice volume;
  const std::string real = volume.folder.Host("real");
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_OpenFile || std::string_view(event.Text(0)) != "\\log") return false;
    const int64_t file_ref = Address(&event.Int64(TARN_OpenFile_FileRef));
    return volume.volume.Call(TARN_Method_RouteToFile, {file_ref, Address(real.c_str()), 0}) == 0;
  };
  if (!volume.Mount()) return;
  REQUIRE(mknod((volume.at + "/log").c_str(), S_IFREG | 0600, 0) == 0);
  std::ofstream{real};
  auto add = [](const std::string& at) {
    const int log = open((at + "/log").c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
    for (int i = 0; i < kLines; ++i)
      if (write(log, "line\n", 5) != 5) break;
    close(log);
  };
  std::thread other(add, volume.other);
  add(volume.at);
  other.join();
  CHECK(fs::file_size(real) == 2 * kLines * 5);
}

TEST_CASE("who makes a new file doesn't get the one that takes its place through the other folder") {
  Twice volume;
  if (!volume.Mount()) return;
  std::ofstream(volume.other + "/letter") << "theirs";
  std::atomic<bool> is_made{false}, is_moving{false};
  std::future<int> replaced;
  volume.on_event = [&](int32_t event_id, Event& event) {
    const auto is_named = [&](const char* name) { return event.Text(0) == std::string_view(name); };
    if (event_id == TARN_Event_RenameOrMoveFile && is_named("\\letter")) is_moving = true;
    if (event_id == TARN_Event_CreateFile) is_made = true;
    if (event_id != TARN_Event_GetFileInfo || !is_named("\\file") || !is_made.exchange(false)) return false;
    replaced = std::async(std::launch::async, [&] {
      return rename((volume.other + "/letter").c_str(), (volume.other + "/file").c_str());
    });
    CHECK(IsSoon([&] { return is_moving.load(); }));
    usleep(50'000);  // until it has happened
    return false;
  };
  CHECK(TryOpen(volume / "file", O_CREAT | O_EXCL | O_RDWR, 0600) == EEXIST);
  CHECK(replaced.get() == 0);
  CHECK(ReadAll(volume / "file") == "theirs");
}

TEST_CASE("what was kept for one folder is forgotten when there is a second") {
  Twice volume;
  if (!volume.AtFolder::Mount()) return;
  const std::string here = volume.at + "/file", there = volume.other + "/file";
  std::ofstream(here) << "old";
  const int opened = open(here.c_str(), O_RDONLY);
  auto read_opened = [opened] {
    char bytes[10];
    return std::string(bytes, std::max<ssize_t>(pread(opened, bytes, sizeof bytes, 0), 0));
  };
  CHECK(ReadAll(here) == "old");
  REQUIRE(volume.MountAgain());
  std::ofstream(there) << "newer";
  for (int i = 0; i < 5000 && (ReadAll(here) != "newer" || read_opened() != "newer"); ++i)
    usleep(1000);  // the kernel hears of it a little later
  CHECK(ReadAll(here) == "newer");
  CHECK(read_opened() == "newer");
  close(opened);
}

TEST_CASE("a file that one has mapped is kept for all who write to it, or they lose that") {
  for (const bool is_shared : {false, true}) {
    CAPTURE(is_shared);
    Twice volume;
    if (!volume.AtFolder::Mount()) return;
    std::ofstream(volume / "file") << "text";
    const auto may_map = [&](int access) {
      const int file = open((volume / "file").c_str(), access | O_CLOEXEC);
      void* const mapped = mmap(nullptr, 4, PROT_READ, MAP_SHARED, file, 0);
      if (mapped != MAP_FAILED) munmap(mapped, 4);
      close(file);
      return mapped != MAP_FAILED;
    };
    const int file = open((volume / "file").c_str(), O_RDWR | O_CLOEXEC);
    if (is_shared)
      REQUIRE(volume.MountAgain());
    else
      REQUIRE(TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_FileCacheMode, 0, 0, 0) == 0);
    CHECK(may_map(O_RDWR));
    CHECK_FALSE(may_map(O_RDONLY));
    close(file);
    CHECK(IsSoon([&] { return !may_map(O_RDWR); }));
  }
}

TEST_CASE("a folder that was taken away leaves nothing behind once no program uses it") {
  Twice volume;
  if (!volume.Mount()) return;
  const auto count = [] {
    int all = 0;
    for (const char* kind : {"/proc/self/fd", "/proc/self/task"})
      all += static_cast<int>(std::distance(fs::directory_iterator(kind), {}));
    return all;
  };
  constexpr int kTimes = 10;
  const int before = count();
  std::atomic<int> closed{0};
  volume.on_event = [&](int32_t event_id, Event&) {
    closed += event_id == TARN_Event_CloseFile;
    return false;
  };
  for (int i = 0; i < kTimes; ++i) {
    const int file = open((volume.other + "/file").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    REQUIRE(volume.TakeAway(volume.other));
    CHECK(write(file, "text", 4) == 4);
    closed = 0;
    close(file);
    CHECK(IsSoon([&] { return closed > 0; }));
    REQUIRE(volume.MountAgain());
  }
  CHECK(IsSoon([&] { return count() < before + kTimes; }));
}

TEST_CASE("names that come and go in one folder do so in the other") {
  Twice volume;
  if (!volume.Mount()) return;
  const std::string here = volume.at + "/name", there = volume.other + "/name";
  for (int i = 0; i < 3; ++i) {
    CHECK_FALSE(fs::exists(there));
    std::ofstream(here) << "text";
    CHECK(fs::exists(there));
    CHECK(std::distance(fs::directory_iterator(volume.other), {}) == 1);
    const int file = open(there.c_str(), O_RDONLY);
    fs::rename(here, here + "2");
    CHECK_FALSE(fs::exists(there));
    struct stat status;
    CHECK(fstat(file, &status) == 0);
    close(file);
    fs::remove(here + "2");
    CHECK_FALSE(fs::exists(there + "2"));
  }
}

TEST_CASE("who lists the other folder finds a name also while its file is replaced that somebody has open") {
  Twice volume;
  if (!volume.Mount()) return;
  const std::string file = volume / "file", next = volume / "next";
  for (const std::string& path : {file, next}) std::ofstream(path) << "text";
  std::future<bool> is_listed;
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_RenameOrMoveFile ||
        std::string_view(event.Text(TARN_RenameOrMoveFile_NewFileName)) != "\\file")
      return false;
    is_listed = std::async(std::launch::async, [&] {
      return std::ranges::any_of(fs::directory_iterator(volume.other),
                                 [](const auto& entry) { return entry.path().filename() == "file"; });
    });
    is_listed.wait_for(std::chrono::milliseconds(20));
    return false;
  };
  const int opened = open(file.c_str(), O_RDONLY | O_CLOEXEC);
  CHECK(rename(next.c_str(), file.c_str()) == 0);
  CHECK(is_listed.get());
  close(opened);
}

TEST_CASE("who deletes a file hears so, also when the other folder makes the name anew at once") {
  Twice volume;
  const std::string file = volume / "file";
  std::atomic<bool> is_deleted{false};
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_DeleteFile) is_deleted = true;
    const bool is_asked = event_id == TARN_Event_GetFileInfo && std::string_view(event.Text(0)) == "\\file";
    if (is_asked && is_deleted.exchange(false))
      CHECK(TryOpen(volume.other + "/file", O_CREAT | O_EXCL | O_WRONLY, 0600) == 0);
    return false;
  };
  if (!volume.Mount()) return;
  REQUIRE(TryOpen(file, O_CREAT | O_WRONLY, 0600) == 0);
  CHECK(unlink(file.c_str()) == 0);
  CHECK(fs::exists(file));
}

TEST_CASE("a name that is deleted while its file is open no longer counts in either folder") {
  Twice volume;
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_UseHardLinks, 0, 1, 0);
  if (!volume.Mount()) return;
  const int file = open((volume / "name").c_str(), O_CREAT | O_RDWR, 0644);
  fs::create_hard_link(volume / "name", volume / "other");
  CHECK(fs::hard_link_count(volume.other + "/other") == 2);
  fs::remove(volume / "name");
  struct stat status = {};
  CHECK(fstat(file, &status) == 0);
  CHECK(status.st_nlink == 1);
  for (const std::string& at : {volume.at, volume.other}) CHECK(fs::hard_link_count(at + "/other") == 1);
  fs::remove(volume.other + "/other");
  CHECK(fstat(file, &status) == 0);
  CHECK(status.st_nlink == 0);
  close(file);
}

TEST_CASE("what is done to a file by one name counts for the name that the other folder knows") {
  Twice volume;
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_UseHardLinks, 0, 1, 0);
  if (!volume.Mount()) return;
  std::ofstream(volume / "name") << "old";
  fs::create_hard_link(volume / "name", volume / "other");
  const int file = open((volume.other + "/other").c_str(), O_RDONLY);
  const auto* seen = static_cast<const char*>(mmap(nullptr, 3, PROT_READ, MAP_PRIVATE, file, 0));
  REQUIRE(seen != MAP_FAILED);
  CHECK(std::string(seen, 3) == "old");
  std::ofstream(volume / "name") << "new";
  CHECK(chmod((volume / "name").c_str(), 0600) == 0);
  for (const char* name : {"/name", "/other"})
    CHECK(fs::status(volume.other + name).permissions() == fs::perms(0600));
  CHECK(IsSoon([&] { return std::string(seen, 3) == "new"; }));
  close(file);
}

TEST_CASE("a file that is linked while the other folder first looks it up is one file there by both names") {
  Twice volume;
  TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_UseHardLinks, 0, 1, 0);
  if (!volume.Mount()) return;
  fs::create_directory(volume / "folder");
  std::ofstream(volume / "folder/name") << "text";
  std::atomic<int> look_ups{0};
  std::future<int> linked;
  volume.on_event = [&](int32_t event_id, Event& event) {
    constexpr std::string_view kName = "\\folder\\name";
    if (event_id != TARN_Event_GetFileInfo || event.Text(TARN_GetFileInfo_FileName) != kName ||
        ++look_ups != 1)
      return false;
    volume.files.Handle(event_id, event);
    linked = std::async(std::launch::async, [&] {
      fs::create_hard_link(volume / "folder/name", volume / "linked");
      return open((volume.other + "/linked").c_str(), O_RDONLY | O_CLOEXEC);
    });
    linked.wait_for(std::chrono::seconds(5));
    return true;
  };
  const int by_name = open((volume.other + "/folder/name").c_str(), O_RDONLY | O_CLOEXEC);
  REQUIRE(linked.valid());
  const int by_link = linked.get();
  CHECK(flock(by_name, LOCK_EX) == 0);
  CHECK(flock(by_link, LOCK_EX | LOCK_NB) == -1);
  for (const int file : {by_name, by_link}) close(file);
}

TEST_CASE("who thinks that he makes a file doesn't get another's") {
  Twice volume;
  if (geteuid() != 0 || !volume.Mount()) return;
  REQUIRE(chmod(volume.at.c_str(), 0777) == 0);
  const std::string here = volume.at + "/private";
  AsUser(4321, [&] { CHECK(TryOpen(here, O_RDWR) == ENOENT); });
  CHECK(TryOpen(volume.other + "/private", O_CREAT | O_WRONLY, 0600) == 0);
  AsUser(4321, [&] { CHECK(TryOpen(here, O_CREAT | O_RDWR, 0666) == EACCES); });
  CHECK(TryOpen(here, O_CREAT | O_RDWR, 0666) == 0);

  // Made by the application itself, at the last moment.
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_CreateFile) return false;
    volume.files.Handle(event_id, event);
    delete reinterpret_cast<NodePtr*>(event.Int(TARN_CreateFile_FileContext));
    event.Set(TARN_CreateFile_FileContext, 0);
    event.Answer(TarnConnect_Error_AlreadyExists);
    return true;
  };
  AsUser(4321, [&] { CHECK(TryOpen(volume / "other", O_CREAT | O_RDWR, 0666) == EACCES); });
  CHECK(TryOpen(volume / "another", O_CREAT | O_RDWR, 0666) == 0);
}

TEST_CASE("a user who is changing a file when it is taken from him gets no say in it") {
  constexpr unsigned kUser = 4321;
  Twice volume;
  if (geteuid() != 0 || !volume.Mount()) return;
  const std::string here = volume.at + "/file", there = volume.other + "/file";
  REQUIRE(TryOpen(here, O_CREAT | O_WRONLY, 0600) == 0);
  REQUIRE(chown(here.c_str(), kUser, kUser) == 0);
  const int in_hand = open(there.c_str(), O_PATH | O_CLOEXEC);
  const std::string known = "/proc/self/fd/" + std::to_string(in_hand);
  std::future<int> taken;
  std::atomic<bool> is_first{true};
  volume.on_event = [&](int32_t event_id, Event&) {
    if (event_id != TARN_Event_SetFileSecurity || !is_first.exchange(false)) return false;
    taken = std::async(std::launch::async, [&] { return chown(here.c_str(), 0, 0); });
    taken.wait_for(std::chrono::milliseconds(200));  // it has to wait for its turn
    return false;
  };
  AsUser(kUser, [&] { CHECK(chmod(known.c_str(), 04755) == 0); });
  CHECK(taken.get() == 0);
  AsUser(kUser, [&] { CHECK(chmod(known.c_str(), 0777) == -1); });
  for (const std::string& file : {here, there}) {
    struct stat status = {};
    CHECK(stat(file.c_str(), &status) == 0);
    CHECK(status.st_uid == 0);
    CHECK((status.st_mode & 07777) == 0755);
  }
  close(in_hand);
}

TEST_CASE("who isn't root, but has the capabilities for it, changes others' files through both folders") {
  Twice volume;
  const std::string file = volume.at + "/file";
  if (geteuid() != 0 || !volume.Mount()) return;
  REQUIRE(TryOpen(file, O_CREAT | O_WRONLY, 0600) == 0);
  std::thread([&] {
    syscall(SYS_setresuid, -1, 4321, -1);  // the effective ones go, of this thread
    CHECK(chmod(file.c_str(), 0644) == -1);
    __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct sets[2] = {};
    syscall(SYS_capget, &header, sets);
    sets[0].effective = 1 << CAP_CHOWN | 1 << CAP_FOWNER;
    CHECK(syscall(SYS_capset, &header, sets) == 0);
    CHECK(chmod(file.c_str(), 0644) == 0);
    CHECK(chown(file.c_str(), 5, 5) == 0);
  }).join();
}

TEST_CASE("a program that is in a deleted folder sees it empty, whoever deleted it") {
  Twice volume;
  if (!volume.Mount()) return;
  const std::string folder = volume.at + "/folder";
  for (const std::string& at : {volume.at, volume.other})
    for (const bool is_replaced : {false, true}) {
      CAPTURE(at);
      CAPTURE(is_replaced);
      CHECK(mkdir(folder.c_str(), 0700) == 0);
      const int inside = open(folder.c_str(), O_PATH | O_CLOEXEC);
      if (is_replaced) {
        fs::create_directories(at + "/next/file");
        fs::rename(at + "/next", at + "/folder");
      } else {
        CHECK(rmdir((at + "/folder").c_str()) == 0);
      }
      CHECK(fs::exists(folder + "/file") == is_replaced);
      const int opened = openat(inside, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
      REQUIRE(opened >= 0);
      DIR* const listing = fdopendir(opened);
      errno = 0;
      for (const dirent* entry; (entry = readdir(listing)) != nullptr;) CHECK(entry->d_name[0] == '.');
      CHECK(errno == 0);
      closedir(listing);
      errno = 0;
      CHECK((mkdirat(inside, "name", 0700) == -1 && errno == ENOENT));
      close(inside);
      fs::remove_all(folder);
    }
}

TEST_CASE("a program stays in its folder when that is moved to where only the other folder's have been") {
  Twice volume;
  if (!volume.Mount()) return;
  fs::create_directories(volume.at + "/from/moved/inner");
  fs::create_directories(volume.at + "/to/below");
  const int inside = open((volume.other + "/from/moved").c_str(), O_PATH | O_CLOEXEC);
  fs::rename(volume.at + "/from/moved", volume.at + "/to/below/moved");
  CHECK(faccessat(inside, "inner", F_OK, 0) == 0);
  CHECK(mkdirat(inside, "new", 0700) == 0);
  const std::string there = volume.other + "/to/below/moved", next = volume.other + "/next";
  const auto is_there = [](const std::string& path) { return access(path.c_str(), F_OK) == 0; };
  // Linux can't take in that a folder has moved while it renames that: mv looks first, too.
  CHECK(IsSoon([&] { return is_there(there) && rename(there.c_str(), next.c_str()) == 0; }));
  for (const std::string& at : {volume.at, volume.other})
    CHECK(IsSoon([&] { return is_there(at + "/next/new"); }));
  CHECK(faccessat(inside, "new", F_OK, 0) == 0);
  close(inside);
}

TEST_CASE("a folder doesn't take the place of a file that the other folder has just made") {
  Twice volume;
  if (!volume.Mount()) return;
  const std::string folder = volume / "folder", file = volume.other + "/file";
  fs::create_directory(folder);
  std::atomic<bool> is_made{false};
  volume.on_event = [&](int32_t event_id, Event& event) {  // the kernel knows by now that the name is free
    const bool is_moving =
        event_id == TARN_Event_OpenFile && event.Text(TARN_OpenFile_FileName) == std::string("\\folder");
    if (is_moving && !is_made.exchange(true)) std::ofstream(file) << "text";
    return false;
  };
  CHECK(rename(folder.c_str(), (volume / "file").c_str()) == -1);
  CHECK(errno == ENOTDIR);
  CHECK(is_made.load());
  CHECK(ReadAll(file) == "text");
}

TEST_CASE("a file no longer runs with its owner's rights once another user has changed it") {
  const std::function<bool(int)> changes[] = {[](int file) { return write(file, "text", 4) == 4; },
                                              [](int file) { return fallocate(file, 0, 0, 100) == 0; }};
  for (const bool is_shared : {false, true}) {
    CAPTURE(is_shared);
    Twice volume;
    TarnConnect_TARN_Set(volume.volume.Object(), TARN_Property_FileCacheMode, 0, 0, 0);
    if (geteuid() != 0 || !volume.AtFolder::Mount() || (is_shared && !volume.MountAgain())) return;
    const std::string here = volume / "file";
    REQUIRE(TryOpen(here, O_CREAT | O_WRONLY, 0600) == 0);
    for (const auto& change : changes) {
      REQUIRE(chmod(here.c_str(), 04777) == 0);
      AsUser(4321, [&] {
        const int file = open(here.c_str(), O_WRONLY | O_CLOEXEC);
        CHECK(change(file));
        close(file);
      });
      struct stat status = {};
      CHECK(stat((is_shared ? volume.other + "/file" : here).c_str(), &status) == 0);
      CHECK((status.st_mode & 07777) == 0777);
    }
  }
}

TEST_CASE("who writes to a file through one folder doesn't make the other ask anew for its owner") {
  Twice volume;
  if (geteuid() != 0 || !volume.Mount()) return;
  REQUIRE(TryOpen(volume / "file", O_CREAT | O_WRONLY, 0666) == 0);
  REQUIRE(chmod((volume / "file").c_str(), 0666) == 0);
  std::atomic<int> asked{0};
  volume.on_event = [&](int32_t event_id, Event&) {
    asked += event_id == TARN_Event_GetFileSecurity;
    return false;
  };
  AsUser(4321, [&] {
    const int here = open((volume / "file").c_str(), O_WRONLY | O_CLOEXEC);
    const int there = open((volume.other + "/file").c_str(), O_WRONLY | O_CLOEXEC);
    for (const int file : {here, there}) CHECK(write(file, "a", 1) == 1);
    asked = 0;
    for (int i = 0; i < 50; ++i)
      for (const int file : {here, there}) CHECK(write(file, "a", 1) == 1);
    for (const int file : {here, there}) close(file);
  });
  CHECK(asked < 10);  // the other folder may hear of the chmod() late
}

TEST_CASE("in a folder like /tmp nobody deletes or replaces a file that has just taken the name of his own") {
  constexpr unsigned kUser = 4321;
  Twice volume;
  if (geteuid() != 0 || !volume.Mount()) return;
  const std::string here = volume / "tmp/", there = volume.other + "/tmp/";
  fs::create_directory(here);
  REQUIRE(chmod(here.c_str(), 01777) == 0);
  const struct {
    std::string first;  // that is looked up
    std::function<int()> remove;
  } cases[] = {{"\\tmp\\name", [&] { return unlink((there + "name").c_str()); }},
               {"\\tmp\\his", [&] { return rename((there + "his").c_str(), (there + "name").c_str()); }}};
  for (const auto& c : cases) {
    CAPTURE(c.first);
    AsUser(kUser, [&] {
      for (const char* name : {"name", "his"}) CHECK(TryOpen(there + name, O_CREAT | O_WRONLY, 0600) == 0);
    });
    std::ofstream(here + "mine") << "root's";
    std::atomic<int> look_ups{0};
    std::future<int> taking;
    volume.on_event = [&](int32_t event_id, Event& event) {
      // The first is the kernel's, which knows then that the user may.
      if (event_id != TARN_Event_GetFileInfo || event.Text(TARN_GetFileInfo_FileName) != c.first ||
          ++look_ups != 2)
        return false;
      taking = std::async(std::launch::async,
                          [&] { return rename((here + "mine").c_str(), (here + "name").c_str()); });
      taking.wait_for(std::chrono::seconds(5));
      return false;
    };
    AsUser(kUser, [&] {
      CHECK(c.remove() == -1);
      CHECK(errno == EPERM);
    });
    volume.on_event = nullptr;
    CHECK(taking.valid());
    if (taking.valid()) CHECK(taking.get() == 0);
    CHECK(ReadAll(here + "name") == "root's");
    fs::remove(here + "name");
  }
}
