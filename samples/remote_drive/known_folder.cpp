#include "known_folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <random>
#include <utility>
#include <vector>

namespace {

namespace fs = std::filesystem;

constexpr char kMark[] = ".remote_drive-";

// Systems make them on disks of any kind.
constexpr const char* kEverywhere[] = {"lost+found", "System Volume Information", "$RECYCLE.BIN",
                                       ".Trash-1000"};

bool Has(const Beneath& folder, const std::string& name) {
  return !name.empty() && faccessat(folder.Root(), name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
}

std::vector<std::string> ListNames(const Beneath& folder) {
  std::vector<std::string> names;
  std::error_code error;
  for (fs::directory_iterator at("/proc/self/fd/" + std::to_string(folder.Root()), error), end;
       !error && at != end; at.increment(error))
    names.push_back(at->path().filename());
  std::erase_if(names, [](const std::string& name) { return std::ranges::count(kEverywhere, name) > 0; });
  return names;
}

// Which disk, which folder there, and when that was made: no other has the same. "" where that isn't known, as on many networks.
std::string BirthOf(const Beneath& folder) {
  struct statx status;
  struct statvfs disk;
  if (statx(folder.Root(), "", AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &status) != 0 ||
      (status.stx_mask & STATX_BTIME) == 0 || status.stx_btime.tv_sec == 0 ||
      fstatvfs(folder.Root(), &disk) != 0)
    return "";
  char text[128];
  std::snprintf(text, sizeof text, "%lx-%llx-%llx.%x", disk.f_fsid, status.stx_ino, status.stx_btime.tv_sec,
                status.stx_btime.tv_nsec);
  return text;
}

// "" where none can be made.
std::string MarkOf(const Beneath& folder) {
  for (const std::string& name : ListNames(folder))
    if (KnownFolder::IsMark("/" + name)) return name;
  std::random_device random;
  char name[64];
  std::snprintf(name, sizeof name, "%s%08x%08x", kMark, random(), random());
  const Descriptor file(openat(folder.Root(), name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  return file.IsOpen() && fsync(file.Get()) == 0 ? name : "";
}

}  // namespace

KnownFolder::KnownFolder(const char* path, const std::string& place, bool accepts_any)
    : path_(path), kept_(place + "/remote"), names_((place + "/names").c_str()) {
  std::error_code error;
  accepts_any_ = accepts_any || (!fs::is_symlink(kept_, error) && ListNames(names_).empty());
}

bool KnownFolder::IsMark(const std::string& path) {
  return path.starts_with(std::string("/") + kMark) && path.rfind('/') == 0;
}

bool KnownFolder::IsThere() const {
  const std::lock_guard lock(mutex_);
  struct stat now, found;  // another one may be mounted over it
  return (mark_.empty() || Has(files_, mark_)) && stat(path_.c_str(), &now) == 0 &&
         fstat(files_.Root(), &found) == 0 && now.st_dev == found.st_dev && now.st_ino == found.st_ino;
}

void KnownFolder::Find() {
  const Beneath found(path_.c_str());
  if (!found.IsOpen() || !Recognizes(found)) {
    if (!std::exchange(has_complained_, true))
      std::fprintf(
          stderr,
          "%s isn't mounted yet, or is another folder than before: the drive goes on without it.\n"
          "If it is the right one, end the drive, and start it once with \"accept\" behind the rest.\n",
          path_.c_str());
    return;
  }
  accepts_any_ = has_complained_ = false;
  const std::string birth = BirthOf(found), mark = birth.empty() ? MarkOf(found) : "";
  std::error_code error;
  fs::remove(kept_ + "-new", error);
  fs::create_symlink(birth + mark, kept_ + "-new", error);
  if (!error) fs::rename(kept_ + "-new", kept_, error);  // without it any folder might do
  const std::lock_guard lock(mutex_);
  mark_ = mark;
  dup3(found.Root(), files_.Root(), O_CLOEXEC);  // for all who are using it
}

bool KnownFolder::Recognizes(const Beneath& found) const {
  std::error_code error;
  const std::string kept = fs::read_symlink(kept_, error);
  if (accepts_any_ || (!kept.empty() && kept == BirthOf(found)) || Has(found, kept)) return true;

  const auto known =
      std::ranges::count_if(ListNames(found), [&](const std::string& name) { return Has(names_, name); });
  return 2 * known > std::ssize(ListNames(names_));
}
