#include "known_folder.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <random>
#include <utility>
#include <vector>

namespace {

namespace fs = std::filesystem;

constexpr char kMark[] = ".remote_drive-";

bool Has(const Beneath& folder, const std::string& name) {
  return !name.empty() && faccessat(folder.Root(), name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
}

std::vector<std::string> ListNames(const Beneath& folder) {
  std::vector<std::string> names;
  std::error_code error;
  for (fs::directory_iterator at("/proc/self/fd/" + std::to_string(folder.Root()), error), end;
       !error && at != end; at.increment(error))
    names.push_back(at->path().filename());
  return names;
}

std::string MakeMark(const Beneath& folder) {
  std::random_device random;
  char name[64];
  std::snprintf(name, sizeof name, "%s%08x%08x", kMark, random(), random());
  const Descriptor file(openat(folder.Root(), name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
  return file.IsOpen() && fsync(file.Get()) == 0 ? name : "";
}

}  // namespace

KnownFolder::KnownFolder(const char* path, const std::string& place, bool accepts_any)
    : path_(path), kept_mark_(place + "/remote"), names_((place + "/names").c_str()) {
  std::error_code error;
  accepts_any_ = accepts_any || (!fs::is_symlink(kept_mark_, error) && ListNames(names_).empty());
}

bool KnownFolder::IsMark(const std::string& path) {
  return path.starts_with(std::string("/") + kMark) && path.rfind('/') == 0;
}

bool KnownFolder::IsThere() const {
  const std::lock_guard lock(mutex_);
  struct stat now, found;  // another one may be mounted over it
  return Has(files_, mark_) && stat(path_.c_str(), &now) == 0 && fstat(files_.Root(), &found) == 0 &&
         now.st_dev == found.st_dev && now.st_ino == found.st_ino;
}

void KnownFolder::Find() {
  const Beneath found(path_.c_str());
  const std::string mark = found.IsOpen() ? Recognize(found) : "";
  if (mark.empty()) {
    if (!std::exchange(has_complained_, true))
      std::fprintf(
          stderr,
          "%s isn't mounted yet, or is another folder than before: the drive goes on without it.\n"
          "If it is the right one, end the drive, and start it once with \"accept\" behind the rest.\n",
          path_.c_str());
    return;
  }
  accepts_any_ = has_complained_ = false;
  const std::lock_guard lock(mutex_);
  mark_ = mark;
  dup3(found.Root(), files_.Root(), O_CLOEXEC);  // for all who are using it
}

std::string KnownFolder::Recognize(const Beneath& found) {
  std::error_code error;
  const std::string kept = fs::read_symlink(kept_mark_, error);
  if (Has(found, kept)) return kept;
  if (!kept.empty() && !accepts_any_) return "";

  const std::vector<std::string> names = ListNames(found);
  const auto known =
      std::ranges::find_if(names, [&](const std::string& name) { return accepts_any_ || Has(names_, name); });
  if (known == names.end() && !accepts_any_) return "";
  const auto other = std::ranges::find_if(names, [](const std::string& name) { return IsMark("/" + name); });
  const std::string mark = other != names.end() ? *other : MakeMark(found);
  fs::remove(kept_mark_, error);
  if (mark.empty()) return known != names.end() ? *known : "";
  fs::create_symlink(mark, kept_mark_, error);
  return mark;
}
