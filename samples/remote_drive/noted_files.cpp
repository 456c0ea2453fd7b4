#include "noted_files.h"

#include <fcntl.h>
#include <sys/xattr.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <vector>

int NotedFiles::Look(const std::string& path, struct stat* status) const {
  return ErrorOf(names_.GetStatus(path, status));
}

bool NotedFiles::Lacks(const std::string& path) const {
  struct stat status;
  const int error = Look(path, &status);
  return error == ENOENT || error == ENOTDIR;
}

void NotedFiles::StartNotes() {
  MendNotes();
  struct stat top;  // it is the remote's from the first
  if (HasNewPermissions("/") && Look("/", &top) == 0) NoteSamePermissions("/", top);
  time_step_ = ReadNote("/", kTimeStep);
}

// Most programs that copy the folder leave out what is noted with its files. Everything would then pass for new or changed here, and
// undo what others have done since. So both sides had the same.
void NotedFiles::MendNotes() {
  constexpr char kMended[] = "user.mended";
  constexpr int64_t kBegun = 1, kDone = 2, kLongAgo = 1;
  const int64_t mended = ReadNote("/", kMended);
  if (mended == kDone) return;
  std::vector<std::string> paths;
  const std::string names = place_ + "/names";
  std::error_code error;
  for (std::filesystem::recursive_directory_iterator at(names, error), end; !error && at != end;
       at.increment(error))
    paths.push_back(at->path().string().substr(names.size()));
  const auto has_notes = [&](const std::string& path) {
    return ReadNote(path, kPermissions) != 0 || ChangeTime(path) != 0;
  };
  const bool is_copy = mended == kBegun || std::ranges::none_of(paths, has_notes);
  WriteNote("/", kMended, is_copy ? kBegun : kDone);
  if (ReadNote("/", kMended) == 0)
    std::fprintf(stderr,
                 "%s: no user attributes can be kept there. What others do to permissions may be undone.\n",
                 place_.c_str());
  for (const std::string& path : paths) {
    struct stat status;
    if (!is_copy || Look(path, &status) != 0) continue;
    NoteSamePermissions(path, status);
    if (status.st_size == 0) NoteChangeTime(path, kLongAgo);
  }
  WriteNote("/", kMended, kDone);
}

void NotedFiles::NoteChangeTime(const std::string& path, int64_t changed) {
  struct stat status;
  if (Look(path, &status) == 0 && S_ISREG(status.st_mode)) WriteNote(path, kChangeTime, changed);
}

bool NotedFiles::HasBeenThere(const std::string& path) const {
  struct stat status;
  if (Look(path, &status) != 0) return false;
  return S_ISDIR(status.st_mode) ? !IsUntold(path) && !HasNewPermissions(path) : ChangeTime(path) != 0;
}

void NotedFiles::NoteDoubt(const std::string& path) {
  if (!IsInDoubt(path)) WriteNote(path, kDoubt, ChangeTime(path));
}

void NotedFiles::BelieveDoubt(const std::string& path) {
  const int64_t changed = ReadNote(path, kDoubt);
  if (changed == 0) return;
  NoteChangeTime(path, changed);
  WriteNote(path, kDoubt, 0);
}

void NotedFiles::EndDoubt(const std::string& path) {
  for (const char* note : {kDoubt, kChecksum, kUnfinished})
    if (ReadNote(path, note) != 0) WriteNote(path, note, 0);
}

int NotedFiles::AddFolder(const std::string& path, mode_t mode) {
  const std::lock_guard lock(adding_);
  const int made = names_.Find(path).With([&](int folder, const char* name) {
    return mkdirat(folder, name, S_IRWXU) == 0 ? fchmodat(folder, name, mode, 0) : -1;
  });
  if (made != 0) return errno;
  NoteUnseen(path, true);
  return 0;
}

Owner NotedFiles::OwnerThere(const std::string& path) const {
  Owner owner;
  const ssize_t size =
      Note(path, [&](const char* file) { return getxattr(file, kOwner, &owner, sizeof owner); });
  return size == sizeof owner ? owner : Owner();
}

void NotedFiles::NoteOwner(const std::string& path, Owner owner) {
  const Owner last = OwnerThere(path);
  const bool is_known = last.number != 0;
  if (owner.list == 0) {
    owner.list = last.list;
    owner.kept_back |= last.kept_back;
  }
  owner.has_other_user |= last.has_other_user | (is_known && last.user != owner.user);
  owner.has_other_group |= last.has_other_group | (is_known && last.group != owner.group);
  owner.has_other_list |= last.has_other_list | (last.list != 0 && last.list != owner.list);
  if (last != owner)
    WriteNote(path, kOwner, std::string_view(reinterpret_cast<const char*>(&owner), sizeof owner));
}

std::string NotedFiles::TakenAlong(const std::string& path) const {
  std::array<char, NAME_MAX + 1> bytes;
  const ssize_t size =
      Note(path, [&](const char* file) { return getxattr(file, kTakenAlong, bytes.data(), bytes.size()); });
  return {bytes.data(), static_cast<size_t>(std::max<ssize_t>(size, 0))};
}

void NotedFiles::NoteTakenAlong(const std::string& path, const std::string& name) {
  if (TakenAlong(path) != name) WriteNote(path, kTakenAlong, name);
}

void NotedFiles::NoteTimeStep(int64_t step) {
  if (step != 0 && time_step_.exchange(step) != step) WriteNote("/", kTimeStep, step);
}

void NotedFiles::KeepTimeStep(int descriptor) const {
  struct stat status;
  if (time_step_ <= 1 || fstat(descriptor, &status) != 0) return;
  timespec times[] = {{0, UTIME_OMIT}, status.st_mtim};
  times[1].tv_nsec -= times[1].tv_nsec % time_step_;
  utimensat(AT_FDCWD, ("/proc/self/fd/" + std::to_string(descriptor)).c_str(), times, 0);
}

// Who may not read or write a file may do neither with its notes: so its permissions let him for a moment.
ssize_t NotedFiles::Note(const std::string& path, const std::function<ssize_t(const char* file)>& call,
                         bool is_written) const {
  const Descriptor file = names_.Open(path, O_PATH);
  std::optional<ShownTimes::Note> note;
  if (is_written) note.emplace(times_, file.Get());
  const std::string opened = "/proc/self/fd/" + std::to_string(file.Get());
  const ssize_t result = call(opened.c_str());
  if (result >= 0 || errno != EACCES) return result;
  if (!note) note.emplace(times_, file.Get());
  const std::lock_guard lock(noting_);
  struct stat status;
  if (fstat(file.Get(), &status) != 0) return -1;
  chmod(opened.c_str(), status.st_mode | S_IRUSR | S_IWUSR);
  const ssize_t allowed = call(opened.c_str());
  chmod(opened.c_str(), status.st_mode);
  return allowed;
}

int64_t NotedFiles::ReadNote(const std::string& path, const char* name) const {
  int64_t value = 0;
  const ssize_t size =
      Note(path, [&](const char* file) { return getxattr(file, name, &value, sizeof value); });
  return size == sizeof value ? value : size == 0;  // older caches have some without a value
}

void NotedFiles::WriteNote(const std::string& path, const char* name, int64_t value) {
  WriteNote(path, name, std::string_view(reinterpret_cast<const char*>(&value), sizeof value));
}

void NotedFiles::WriteNote(const std::string& path, const char* name, std::string_view bytes) {
  const auto write = [&](const char* file) { return setxattr(file, name, bytes.data(), bytes.size(), 0); };
  (void)Note(path, write, true);
}
