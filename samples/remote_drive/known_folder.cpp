#include "known_folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <random>
#include <utility>
#include <vector>

#include "lasting_errors.h"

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
  std::vector<std::string> names = folder.List("/");
  std::erase_if(names, [](const std::string& name) { return std::ranges::count(kEverywhere, name) > 0; });
  return names;
}

bool IsSame(const Beneath& a, const Beneath& b) {
  struct stat one, other;
  return fstat(a.Root(), &one) == 0 && fstat(b.Root(), &other) == 0 && one.st_dev == other.st_dev &&
         one.st_ino == other.st_ino;
}

// "DISK/FOLDER": no other folder has the same. But FOLDER is "-" where nobody tells when it was made, as on many networks, and
// DISK is that or 0. Empty while the remote fails.
fs::path BirthOf(const Beneath& folder) {
  struct statx status = {};
  struct statvfs disk = {};
  if (statx(folder.Root(), "", AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &status) != 0 && !IsLasting(errno))
    return {};
  if (fstatvfs(folder.Root(), &disk) != 0 && !IsLasting(errno)) return {};
  char made[64] = "-", id[32];
  if (status.stx_btime.tv_sec != 0)
    std::snprintf(made, sizeof made, "%llx-%llx.%x", status.stx_ino, status.stx_btime.tv_sec,
                  status.stx_btime.tv_nsec);
  std::snprintf(id, sizeof id, "%lx", disk.f_fsid);
  // Some disks only have the device's number, which may be another one's tomorrow.
  const bool is_lasting = disk.f_fsid != makedev(status.stx_dev_major, status.stx_dev_minor);
  return fs::path(is_lasting ? id : made) / made;
}

// The hidden file; where none may be made, any other, and "" without one. False while the remote fails.
bool FindMark(const Beneath& folder, std::string* mark) {
  const std::vector<std::string> names = ListNames(folder);
  const auto found =
      std::ranges::find_if(names, [](const std::string& name) { return KnownFolder::IsMark("/" + name); });
  if (found != names.end()) return *mark = *found, true;
  std::random_device random;
  char name[64];
  std::snprintf(name, sizeof name, "%s%08x%08x", kMark, random(), random());
  const Descriptor file(openat(folder.Root(), name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  const bool is_made = file.IsOpen() && fsync(file.Get()) == 0;
  if (!is_made && !IsLasting(errno)) return false;
  *mark = is_made ? name : names.empty() ? "" : names.front();
  return true;
}

// Many networks and disks keep less than nanoseconds.
int64_t TimeStepOf(const Beneath& folder, const std::string& mark) {
  struct stat status;
  if (folder.GetStatus("/" + mark, &status) != 0) return 1;
  for (const int64_t step : {1'000'000'000, 1'000, 100})
    if (status.st_mtim.tv_nsec % step == 0) return step;
  return 1;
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
  return (is_born_ || Has(files_, mark_)) && stat(path_.c_str(), &now) == 0 &&
         fstat(files_.Root(), &found) == 0 && now.st_dev == found.st_dev && now.st_ino == found.st_ino;
}

void KnownFolder::Find() {
  if (IsThere() && Has(files_, mark_)) return;
  const Beneath found(path_.c_str());
  const fs::path birth = BirthOf(found);
  std::error_code error;
  std::string mark = fs::read_symlink(kept_, error).filename();
  // While it fails nothing is noted: known by half of that, it would pass for another one from then on.
  if (birth.empty() || !Recognizes(found, birth) || (!Has(found, mark) && !FindMark(found, &mark))) {
    if (!std::exchange(has_complained_, true))
      std::fprintf(
          stderr,
          "%s isn't mounted yet, or is another folder than before: the drive goes on without it.\n"
          "If it is the right one, end the drive, and start it once with \"accept\" behind the rest.\n",
          path_.c_str());
    return;
  }
  accepts_any_ = has_complained_ = false;
  time_step_ = TimeStepOf(found, mark);
  fs::remove(kept_ + "-new", error);
  fs::create_symlink(birth / (IsMark("/" + mark) ? mark : ""), kept_ + "-new", error);
  if (!error) fs::rename(kept_ + "-new", kept_, error);  // without it any folder might do
  const std::lock_guard lock(mutex_);
  mark_ = mark;
  is_born_ = birth.filename() != "-";
  dup3(found.Root(), files_.Root(), O_CLOEXEC);  // for all who are using it
}

bool KnownFolder::Recognizes(const Beneath& found, const fs::path& now) const {
  std::error_code error;
  const fs::path kept = fs::read_symlink(kept_, error), birth = kept.parent_path();
  if (accepts_any_ || Has(found, kept.filename())) return true;
  const std::string made = now.filename(), disk_now = now.parent_path();
  const bool is_born = made != "-";
  // Older caches have no hidden file, but "DISK-FOLDER", also with a disk's number that doesn't last.
  const bool is_older =
      disk_now == made ? kept.string().ends_with("-" + made) : kept == disk_now + "-" + made;
  if (is_born && (now == birth || is_older)) return true;
  // Another folder may have the same names, as one of the same template, or the one below a share that isn't mounted.
  if (!kept.empty() && !IsSame(found, files_)) return false;
  const auto known =
      std::ranges::count_if(ListNames(found), [&](const std::string& name) { return Has(names_, name); });
  return 2 * known > std::ssize(ListNames(names_));
}
