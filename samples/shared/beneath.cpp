/*
 * Works with files below one root folder without leaving it or following links on the way. Paths
 * begin with '/', which stands for the root: Relative cuts it off, OpenBelow has the kernel
 * enforce the limits, and Find opens the folder above, so that calls such as mkdirat get that and
 * a single name. Files already open are reached again through /proc/self/fd. The functions near
 * the end that return a mode_t only compute bits and set nothing.
 */
#include "beneath.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <cerrno>
#include <climits>
#include <cstdint>
#include <filesystem>

#include "paths.h"

namespace {

std::string Relative(const std::string& path) {
  // "/a/b" becomes "a/b". The first character is cut off unseen, and an empty path makes substr
  // throw.
  return path == "/" ? "." : path.substr(1);
}

Descriptor OpenBelow(const Descriptor& root, const std::string& path, int flags, mode_t mode) {
  open_how how = {};
  how.flags = static_cast<uint64_t>(flags) | O_NOFOLLOW | O_CLOEXEC;
  // openat2 fails with EINVAL for a mode without O_CREAT.
  how.mode = flags & O_CREAT ? mode : 0;
  // A ".." that leads out of the root fails with EXDEV, a link on the way with ELOOP.
  how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS;
  return Descriptor(static_cast<int>(syscall(SYS_openat2, root.Get(), path.c_str(), &how, sizeof how)));
}

}  // namespace

void AllowManyDescriptors() {
  rlimit files;
  if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

Beneath::Beneath(const char* root) : root_(open(root, O_PATH | O_DIRECTORY | O_CLOEXEC)) {}

Place Beneath::Find(const std::string& path) const {
  const std::string relative = Relative(path);
  if (relative.size() >= PATH_MAX) {  // what is made there could never be opened
    errno = ENAMETOOLONG;
    return {Descriptor(), ""};
  }
  // "/a/b" gives the folder a and the name b, "/b" the root and b, "/" the root and ".".
  const size_t slash = relative.rfind('/');
  const bool is_top = slash == std::string::npos;
  return {OpenBelow(root_, is_top ? "." : relative.substr(0, slash), O_PATH | O_DIRECTORY, 0),
          is_top ? relative : relative.substr(slash + 1)};
}

Descriptor Beneath::Open(const std::string& path, int flags, mode_t mode) const {
  return OpenBelow(root_, Relative(path), flags, mode);
}

int Beneath::MakeFoldersTo(const std::string& path,
                           const std::function<mode_t(const std::string& folder)>& mode_of) const {
  int result = 0;
  // For "/a/b/c" this makes /a and /a/b, but not c. A folder that exists already doesn't stop it,
  // and the result is that of the last one only.
  for (size_t slash = path.find('/', 1); slash != std::string::npos; slash = path.find('/', slash + 1)) {
    const std::string made = path.substr(0, slash);
    const mode_t mode = mode_of != nullptr ? mode_of(made) : 0777;
    result = Find(made).With([=](int folder, const char* name) { return mkdirat(folder, name, mode); });
  }
  return result;
}

Descriptor Beneath::MakeFile(const std::string& path, mode_t mode) const {
  // The bytes of an existing file stay, as O_TRUNC isn't given.
  Descriptor file = Open(path, O_WRONLY | O_CREAT, mode);
  if (file.IsOpen() || errno != ENOENT) return file;
  MakeFoldersTo(path);
  return Open(path, O_WRONLY | O_CREAT, mode);
}

int Beneath::GetStatus(const std::string& path, struct stat* status) const {
  return Find(path).With(
      [=](int folder, const char* name) { return fstatat(folder, name, status, AT_SYMLINK_NOFOLLOW); });
}

mode_t Beneath::WayTo(const std::string& path) const {
  // Folders of 0755 and 0750 leave 0010: the group gets through and others don't.
  mode_t open = S_IXGRP | S_IXOTH;
  struct stat status;
  for (const std::string& folder : FoldersAbove(path))
    if (GetStatus(folder, &status) == 0) open &= status.st_mode;
  return open;
}

std::string Beneath::PathOf(int file) const {
  const auto read = [](int opened) {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(opened), error).string();
  };
  // With the root at /srv/data, /srv/data/a/b gives "/a/b"; what lies outside gives "", and so
  // does the root itself.
  const std::string root = read(root_.Get()), path = read(file);
  return path.starts_with(root + "/") ? path.substr(root.size()) : "";
}

// Network file systems ask the server either for this flag or when a file is opened. What they hear they keep for the next call.
static void AskServer(int folder, const char* name) {
  struct statx ignored;
  (void)statx(folder, name, AT_EMPTY_PATH | AT_SYMLINK_NOFOLLOW | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS,
              &ignored);
}

int GetStatusNow(int file, struct stat* status) {
  AskServer(file, "");
  return fstat(file, status);
}

int GetStatusNow(int folder, const char* name, struct stat* status) {
  AskServer(folder, "");  // another file may have the name by now
  if (fstatat(folder, name, status, AT_SYMLINK_NOFOLLOW) != 0) return -1;
  // Opening a pipe or a device could block or set something off, so only regular files get that
  // far. O_NONBLOCK is for a pipe that took the name meanwhile.
  if (!S_ISREG(status->st_mode)) return 0;
  const Descriptor file(openat(folder, name, O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  if (file.IsOpen()) return GetStatusNow(file.Get(), status);
  AskServer(folder, name);
  return fstatat(folder, name, status, AT_SYMLINK_NOFOLLOW);
}

int Beneath::GetStatusNow(const std::string& path, struct stat* status) const {
  return Find(path).With([=](int folder, const char* name) { return ::GetStatusNow(folder, name, status); });
}

std::vector<std::string> Beneath::List(const std::string& folder) const {
  const Descriptor opened = Open(folder, O_RDONLY | O_DIRECTORY);
  std::vector<std::string> names;
  std::error_code error;
  // An error midway ends the list with the names read so far.
  for (std::filesystem::directory_iterator at("/proc/self/fd/" + std::to_string(opened.Get()), error), end;
       !error && at != end; at.increment(error))
    names.push_back(at->path().filename());
  return names;
}

int Beneath::SetAttributes(const std::string& path, const struct stat& status) const {
  // O_PATH needs no right to read the file, but fchmod refuses such a descriptor, so the changes
  // go by its path in /proc.
  const Descriptor file = Open(path, O_PATH);
  struct stat own;
  if (!file.IsOpen() || fstat(file.Get(), &own) != 0) return errno;
  const std::string opened = "/proc/self/fd/" + std::to_string(file.Get());
  const timespec times[] = {status.st_atim, status.st_mtim};
  const bool is_done = chmod(opened.c_str(), PermissionsFor(own, status)) == 0 &&
                       utimensat(AT_FDCWD, opened.c_str(), times, 0) == 0;
  return is_done ? 0 : errno;
}

int Beneath::Rename(const std::string& from, const std::string& to, unsigned flags) const {
  const Place target = Find(to);
  return ::Rename(Find(from), target, flags);
}

int Beneath::Link(const std::string& path, const std::string& other) const {
  const Place target = Find(other);
  return ::Link(Find(path), target);
}

Descriptor OpenAt(const Place& place, int flags, mode_t mode) {
  return place.folder.IsOpen() ? OpenBelow(place.folder, place.name, flags, mode) : Descriptor();
}

int Rename(const Place& from, const Place& to, unsigned flags) {
  return from.With([&](int folder, const char* name) {
    return to.With([=](int new_folder, const char* new_name) {
      return renameat2(folder, name, new_folder, new_name, flags);
    });
  });
}

int Link(const Place& place, const Place& other) {
  return place.With([&](int folder, const char* name) {
    return linkat(folder, name, other.folder.Get(), other.name.c_str(), 0);
  });
}

mode_t PermissionsFor(const struct stat& file, const struct stat& other) {
  mode_t permissions = other.st_mode & ALLPERMS;
  // On a folder S_ISGID passes the group on to new files and lends nobody's rights.
  if (S_ISDIR(other.st_mode)) return permissions;
  // These bits would run the file with the rights of somebody else: 06755 becomes 0755 with
  // another owner, and 04755 if only the group differs.
  if (file.st_uid != other.st_uid) permissions &= ~mode_t{S_ISUID | S_ISGID};
  if (file.st_gid != other.st_gid) permissions &= ~mode_t{S_ISGID};
  return permissions;
}

mode_t ForGroupOf(const struct stat& file, const struct stat& other) {
  const bool is_another = other.st_gid != getegid() && other.st_gid != file.st_gid;
  // A mask to be combined with a mode. If `other` has 0664 and a foreign group, the group is left
  // 4 as others have, and 0664 becomes 0644.
  return is_another ? ~mode_t{S_IRWXG} | (other.st_mode & S_IRWXO) << 3 : ~mode_t{0};
}

mode_t ForReadersOf(mode_t mode) {
  mode_t most = ~mode_t{0};
  // Who can't read by `mode` keeps at most what it gives, and who can is not limited: 0640 makes
  // 0660 of 0664.
  if ((mode & S_IRGRP) == 0) most &= ~mode_t{S_IRWXG} | mode;
  if ((mode & S_IROTH) == 0) most &= ~mode_t{S_IRWXO} | mode;
  return most;
}

Descriptor OpenAgain(const Descriptor& file, int flags) {
  // Opens the same file even if it was renamed, with flags and a position of its own.
  const std::string path = "/proc/self/fd/" + std::to_string(file.Get());
  return Descriptor(open(path.c_str(), flags | O_CLOEXEC));
}
