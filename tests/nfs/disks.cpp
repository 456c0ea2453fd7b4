// Disks below a served folder, and what is mounted while a server runs.
#include "nfs_folder/disks.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <string>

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
