/*
 * Does the file system's work for names as the API has them: HostPath turns them into host paths,
 * a few system calls do the job, and FailWithErrno turns errno into the error that is returned.
 * Deleting and moving ask UseOfFile about the marks of in_use.h before they touch the disk.
 * DeleteFile goes furthest: it holds a lock on the opened file while it takes the name away.
 * MoveFile takes no such lock.
 */
#include "platform/files/names.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "platform/errors.h"
#include "platform/files/faults.h"
#include "platform/files/host_status.h"
#include "platform/files/in_use.h"
#include "platform/files/paths.h"

namespace tarn::platform {

namespace {

// Owns the descriptor. Closing it also gives back the flock that IsInUse took, so its scope is the
// time that lock lasts.
class Descriptor {
 public:
  explicit Descriptor(int number) : number_(number) {}
  ~Descriptor() {
    if (number_ >= 0) close(number_);
  }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;
  int Number() const { return number_; }

 private:
  int number_;
};

// Whether a handle of this library, or a lock on byte 0, says that somebody has the file open. The locks that
// this takes itself keep others from opening the file until `descriptor` is closed.
bool IsInUse(int descriptor) {
  // Asks without waiting. A refusal shows that another open of the file holds a lock; other
  // failures, as on a file system without locks, don't count as use.
  if (flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return true;
  // Zeroed, because the range starts at 0 and F_OFD_GETLK wants a process id of 0. The call takes
  // no lock; it sets l_type to F_UNLCK when nothing is in the way.
  struct flock lock {};
  lock.l_type = F_WRLCK;
  lock.l_whence = SEEK_SET;
  lock.l_len = 1;
  return fcntl(descriptor, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

int Unlink(const std::string& path) {
  return unlink(path.c_str()) == 0 ? 0 : FailWithErrno(errno, path);
}

int MoveHostFile(const std::string& from, const std::string& to, unsigned options) {
  if (options & MoveOption::kReplaceExisting) return rename(from.c_str(), to.c_str());
  int result = renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE);
  if (result == 0 || errno != EINVAL) return result;
  // A file system without that flag. A second name for the file never replaces one either; where there are no
  // second names, looking first has to do.
  if (link(from.c_str(), to.c_str()) == 0) return unlink(from.c_str());
  struct stat existing;
  // link answers EEXIST for a taken name. Where it fails otherwise, as for folders, lstat looks,
  // and sees links that lead nowhere too.
  if (errno == EEXIST || lstat(to.c_str(), &existing) == 0) {
    errno = EEXIST;
    return -1;
  }
  return rename(from.c_str(), to.c_str());
}

}  // namespace

int GetFileAttributes(const char16_t* name, unsigned* attributes) {
  FileAttributeData data;
  if (int error = GetFileAttributesEx(name, &data)) return error;
  *attributes = data.attributes;
  return 0;
}

int GetFileAttributesEx(const char16_t* name, FileAttributeData* data) {
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  return QueryStatusOfName(path, data) ? 0 : FailWithErrno(errno, path);
}

int GetCompressedFileSize(const char16_t* name, uint64_t* bytes) {
  // st_blocks counts in 512 bytes whatever the file system's block is: a one-byte file in a block
  // of 4096 has 8, which gives 4096.
  constexpr uint64_t kStatUnit = 512;
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return FailWithErrno(errno, path);
  *bytes = static_cast<uint64_t>(status.st_blocks) * kStatUnit;
  return 0;
}

int GetFileId(const char16_t* name, FileId* id) {
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return FailWithErrno(errno, path);
  *id = {.device = status.st_dev, .number = status.st_ino};
  return 0;
}

int SetFileAttributes(const char16_t* name, unsigned attributes) {
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return FailWithErrno(errno, path);
  bool read_only = attributes & FileAttribute::kReadOnly;
  if (read_only == IsReadOnly(status.st_mode) || (read_only && S_ISDIR(status.st_mode))) return 0;
  // Write permission is taken from everybody but given back to the owner alone: 0664 becomes 0444,
  // and then 0644.
  mode_t mode = read_only ? status.st_mode & ~0222 : status.st_mode | S_IWUSR;
  return chmod(path.c_str(), mode & 07777) == 0 ? 0 : FailWithErrno(errno, path);
}

int DeleteFile(const char16_t* name) {
  if (UseOfFile(name) != FileUse::kNone) return FailWith(SystemError::kSharingViolation);
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  // The name may come to mean another file between lstat and the lock. The lock is on the wrong
  // one then, and a new round repeats the checks for the file that is there now.
  for (int attempt = 1;; ++attempt) {
    struct stat status;
    if (lstat(path.c_str(), &status) != 0) return FailWithErrno(errno, path);
    if (S_ISDIR(status.st_mode)) return FailWith(SystemError::kAccessDenied);
    // Links, pipes and sockets go without being opened: opening a pipe could wait for a writer,
    // and of a link only the name goes.
    if (!S_ISREG(status.st_mode)) break;
    if (IsReadOnly(status.st_mode)) return FailWith(SystemError::kAccessDenied);
    Descriptor file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    if (file.Number() < 0) return FailWithErrno(errno, path);
    if (IsInUse(file.Number())) return FailWith(SystemError::kSharingViolation);
    if (LeadsTo(path, file.Number())) return Unlink(path);  // while the lock is held
    if (attempt == kAttemptsAtName) return FailWith(SystemError::kSharingViolation);
  }
  return Unlink(path);
}

int CopyFileAccess(const char16_t* from, const char16_t* to) {
  std::string from_path, to_path;
  if (int error = HostPath(from, &from_path)) return error;
  if (int error = HostPath(to, &to_path)) return error;
  struct stat wanted, given;
  if (stat(from_path.c_str(), &wanted) != 0) return FailWithErrno(errno, from_path);
  if (stat(to_path.c_str(), &given) != 0) return FailWithErrno(errno, to_path);
  // The owner comes first: chown may clear the set-user-ID and set-group-ID bits, which chmod then
  // puts back. Where owner and group agree already, chown is left out, since an ordinary user may
  // be refused it.
  const bool is_others = wanted.st_uid != given.st_uid || wanted.st_gid != given.st_gid;
  const bool is_done = (!is_others || chown(to_path.c_str(), wanted.st_uid, wanted.st_gid) == 0) &&
                       chmod(to_path.c_str(), wanted.st_mode & 07777) == 0;
  return is_done ? 0 : FailWithErrno(errno, to_path);
}

int MoveFile(const char16_t* from, const char16_t* to, unsigned options) {
  const bool replaces = options & MoveOption::kReplaceExisting;
  if (UseOfFile(from) == FileUse::kFixed || (replaces && UseOfFile(to) != FileUse::kNone))
    return FailWith(SystemError::kSharingViolation);
  if (int error = CountFileChange()) return error;
  std::string from_path, to_path;
  if (int error = HostPath(from, &from_path)) return error;
  if (int error = HostPathToMoveTo(to, from_path, &to_path)) return error;
  if (MoveHostFile(from_path, to_path, options) == 0) return 0;
  // ENOENT may be about either name. If the old one is there, the new one's folder is missing, and
  // only with that path can FailWithErrno find kPathNotFound.
  return FailWithErrno(errno, errno == ENOENT && access(from_path.c_str(), F_OK) == 0 ? to_path : from_path);
}

int CreateDirectory(const char16_t* name) {
  std::string path;
  if (int error = CountFileChange()) return error;
  if (int error = HostPath(name, &path)) return error;
  return mkdir(path.c_str(), 0777) == 0 ? 0 : FailWithErrno(errno, path);
}

int RemoveDirectory(const char16_t* name) {
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  if (rmdir(path.c_str()) == 0) return 0;
  struct stat status;
  // ENOTDIR also comes when a name on the way is a file. lstat fails then too, so its success
  // means that the last name exists and is no folder.
  if (errno == ENOTDIR && lstat(path.c_str(), &status) == 0)
    return FailWith(SystemError::kDirectoryNameInvalid);
  return FailWithErrno(errno, path);
}

int FlushFolderOf(const char16_t* name) {
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  return FlushFolder(HostFolderOf(path), -1);
}

int GetDiskFreeSpace(const char16_t* folder, uint64_t* bytes) {
  std::string path;
  if (int error = HostPath(folder, &path)) return error;
  struct statvfs space;
  // f_bavail leaves out what is kept for root and counts in f_frsize: 1000 units of 4096 give
  // 4,096,000 bytes.
  if (statvfs(path.c_str(), &space) != 0) return FailWithErrno(errno, path);
  *bytes = static_cast<uint64_t>(space.f_bavail) * space.f_frsize;
  return 0;
}

}  // namespace tarn::platform
