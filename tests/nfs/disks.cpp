// Disks below a served folder, and what is mounted while a server runs.
#include "nfs_folder/disks.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <string>
#include <utility>

#include "folder_drive/served_folder.h"
#include "nfs_folder/served_tree.h"
#include "platform/files/temp_folder.h"

namespace {

namespace fs = std::filesystem;

// What follows is seen by this process alone. Where it can't mount there is nothing to test.
void Need(bool is_done) {
  if (!is_done) _exit(0);
}
void Expect(bool is_true, int line) {
  if (!is_true) _exit(line);
}

uint64_t NumberOf(Disks& disks, const fs::path& folder) {
  struct stat status = {};
  Need(stat(folder.c_str(), &status) == 0);
  disks.Look();
  return disks.NumberOf(AT_FDCWD, folder.c_str(), status.st_dev);
}

// What tells a file from the next one of its name.
std::pair<int64_t, int64_t> IdentityOf(ServedTree& tree, const char* path) {
  int64_t id = 0, size = 0, used = 0, changed = 0, born = 0;
  auto address = [](const void* value) { return reinterpret_cast<intptr_t>(value); };
  int64_t values[] = {1,
                      address(path),
                      0,
                      address(&id),
                      0,
                      0,
                      0,
                      0,
                      address(&size),
                      address(&used),
                      address(&changed),
                      address(&born),
                      0,
                      0};
  int32_t lengths[std::size(values)] = {};
  tree.Handle(NFS_Event_GetAttr, Event(std::size(values), values, lengths));
  return {id, born};
}

// Of a disk that isn't served. The later one has the lower device, as it got one that was free again.
void MountCopiesAlone(const fs::path& root, const fs::path& original, uint64_t number) {
  const fs::path first = root / "first", second = root / "second";
  for (const char* name : {"a", "b"}) fs::create_directory(original / name);
  const std::string parts =
      "uuid=off,lowerdir=" + (original / "a").string() + ":" + (original / "b").string();
  const auto mount_copy = [&](const fs::path& place) {
    Need(mount("copy", place.c_str(), "overlay", MS_RDONLY, parts.c_str()) == 0);
  };
  const Descriptor served(open(root.c_str(), O_PATH));
  Disks disks(served.Get());
  Need(mount("disk", second.c_str(), "tmpfs", 0, nullptr) == 0);
  mount_copy(first);
  Expect(NumberOf(disks, first) == number, __LINE__);  // clients have handles with the disk's own
  Need(umount(second.c_str()) == 0);
  mount_copy(second);
  const uint64_t second_number = NumberOf(disks, second);
  Expect(second_number != number, __LINE__);
  Disks next(served.Get());
  Expect(NumberOf(next, first) == number && NumberOf(next, second) == second_number, __LINE__);
  for (const fs::path& copy : {first, second}) Need(umount(copy.c_str()) == 0);
}

[[noreturn]] void MountCopies(const fs::path& root) {
  const fs::path original = root / "original", copy = root / "a copy", upper = original / "upper",
                 work = original / "work";
  const auto mount_new = [&] { Need(mount("disk", original.c_str(), "tmpfs", 0, nullptr) == 0); };
  Need(unshare(CLONE_NEWNS) == 0 && mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0);
  mount_new();
  const Descriptor served(open(root.c_str(), O_PATH));
  Disks disks(served.Get());
  const uint64_t number = NumberOf(disks, original);
  Expect(number != 0, __LINE__);

  for (const fs::path& folder : {upper, work}) fs::create_directory(folder);
  const std::string parts =
      "uuid=off,lowerdir=" + original.string() + ",upperdir=" + upper.string() + ",workdir=" + work.string();
  Need(mount("copy", copy.c_str(), "overlay", 0, parts.c_str()) == 0);
  const uint64_t copy_number = NumberOf(disks, copy);
  Expect(copy_number != number && copy_number != 0, __LINE__);
  Expect(NumberOf(disks, original) == number, __LINE__);
  Disks next(served.Get());  // after a restart, where a client comes with the copy first
  Expect(NumberOf(next, copy) == copy_number && NumberOf(next, original) == number, __LINE__);

  MountCopiesAlone(root / "copies", original, number);

  Need(umount(original.c_str()) == 0);
  Expect(NumberOf(disks, copy) == copy_number, __LINE__);  // its files may be open
  Need(umount(copy.c_str()) == 0);
  mount_new();  // most likely with the device of the first
  Expect(NumberOf(disks, original) != number, __LINE__);
  _exit(0);
}

}  // namespace

TEST_CASE(
    "a disk below a served folder has a number of its own, also beside its copy, as long as it is there") {
  if (geteuid() != 0) return;
  const fs::path root = fs::temp_directory_path() / ("tarn_disks_" + std::to_string(getpid()));
  for (const char* name : {"original", "a copy", "copies/first", "copies/second"})
    fs::create_directories(root / name);
  const pid_t child = fork();
  REQUIRE(child >= 0);
  if (child == 0) MountCopies(root);
  int status = -1;
  REQUIRE(waitpid(child, &status, 0) == child);
  CHECK(WIFEXITED(status));
  CHECK(WEXITSTATUS(status) == 0);  // else the line that failed
  fs::remove_all(root);
}

// As FAT and exFAT, of which not every kernel knows.
TEST_CASE("a folder that clients know keeps its number, though the system would make up another one") {
  if (geteuid() != 0 || access("/dev/fuse", R_OK | W_OK) != 0) return;
  const tarn::platform::TempFolder folder, at;
  fs::create_directory(folder.Host("work"));
  ServedFolder served(folder.Host());
  static std::atomic<int64_t> forgotten{0};  // how often; a volume gives the same file its old number back
  const auto on_event = [](int64_t user_data, int32_t id, int32_t count, int64_t* values,
                           int32_t* lengths) -> int32_t {
    Event event(count, values, lengths);
    reinterpret_cast<ServedFolder*>(user_data)->Handle(id, event);
    if (id == FUSE_Event_GetAttr) event.Int64(FUSE_GetAttr_Ino) += forgotten;
    return 0;
  };
  void* volume = TarnConnect_FUSE_Create(on_event, reinterpret_cast<intptr_t>(&served), nullptr, 0);
  served.SetVolume(volume);
  const auto call = [volume](int32_t method, const std::string& text) {
    int64_t values[2] = {reinterpret_cast<intptr_t>(text.c_str())};
    int32_t lengths[2] = {};
    return TarnConnect_FUSE_Do(volume, method, 1, values, lengths, nullptr);
  };
  REQUIRE(call(FUSE_Method_Initialize, "{3C0E8B7A-5D12-4F6E-A9B4-1F7C62D8E055}") == 0);
  if (call(FUSE_Method_Mount, at.Host()) == 0) {
    const auto forget = [&] {
      ++forgotten;
      return mount(nullptr, at.Host().c_str(), nullptr, MS_REMOUNT | MS_NOSUID | MS_NODEV, nullptr);
    };
    const auto number = [&] {
      struct stat status = {};
      return stat(at.Host("work").c_str(), &status) == 0 ? status.st_ino : 0;
    };
    const auto is_kept = [&](auto ask) {
      const auto known = ask();
      for (int i = 0; i < 100; ++i)  // it may be asked for again before it is forgotten
        if (forget() != 0 || ask() != known) return false;
      return true;
    };
    CHECK_FALSE(is_kept(number));
    ServedTree tree(at.Host().c_str());
    CHECK(is_kept([&] { return IdentityOf(tree, "/work"); }));
  }
  TarnConnect_FUSE_Destroy(volume);
}

// With 128-byte inodes. A new file gets the number of the last that was deleted: what was meant for that one landed in it.
TEST_CASE("where no times of birth are kept, something else tells a file from the next one of its number") {
  const tarn::platform::TempFolder folder;
  const Descriptor served(open(folder.Host().c_str(), O_PATH));
  const Disks disks(served.Get());
  const auto birth = [&](const char* name) {
    struct statx status = {};
    REQUIRE(statx(served.Get(), name, 0, STATX_BASIC_STATS, &status) == 0);
    status.stx_mask &= ~STATX_BTIME;
    disks.CheckBirthTime(served.Get(), name, &status);
    using Time = std::pair<int64_t, uint32_t>;
    return status.stx_mask & STATX_BTIME ? Time(status.stx_btime.tv_sec, status.stx_btime.tv_nsec)
                                         : Time(-1, 0);
  };
  const auto make = [&] { return Descriptor(openat(served.Get(), "file", O_CREAT | O_RDWR, 0600)).IsOpen(); };
  REQUIRE(make());
  const auto first = birth("file");
  if (first.first < 0) return;  // another kind of file system
  CHECK(birth("file") == first);
  fs::remove(folder.Host("file"));
  REQUIRE(make());
  CHECK(birth("file") != first);
}
