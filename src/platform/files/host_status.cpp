/*
 * Asks the host about files and translates the answer into the platform's attributes, sizes and
 * times; also compares a path with an open file and flushes a folder's names. The queries leave a
 * failure in errno for the caller to translate, while FlushFolder returns an error number that is
 * also the thread's last error.
 */
#include "platform/files/host_status.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/files/paths.h"

namespace tarn::platform {

namespace {

FileTime ToFileTime(const statx_timestamp& time) {
  // In ticks of 100 ns: 1 s and 500 ns after 1970 give kUnixEpoch + 10000005.
  int64_t ticks = static_cast<int64_t>(kUnixEpoch) + time.tv_sec * static_cast<int64_t>(kFileTimePerSecond) +
                  time.tv_nsec / 100;
  // FileTime can't hold a time before its own first tick, so such a time becomes 0.
  return ticks > 0 ? static_cast<FileTime>(ticks) : 0;
}

unsigned AttributesOf(mode_t mode) {
  unsigned attributes = 0;
  if (IsReadOnly(mode)) attributes |= FileAttribute::kReadOnly;
  if (S_ISDIR(mode)) return attributes | FileAttribute::kDirectory;
  if (S_ISREG(mode)) return attributes | FileAttribute::kArchive;
  if (S_ISLNK(mode)) return attributes | FileAttribute::kArchive | FileAttribute::kSymbolicLink;
  return attributes | FileAttribute::kDevice;
}

}  // namespace

bool QueryStatus(int folder, const char* path, int flags, FileAttributeData* data) {
  struct statx status;
  if (statx(folder, path, flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) return false;
  bool is_folder = S_ISDIR(status.stx_mode), is_link = S_ISLNK(status.stx_mode);
  data->attributes = AttributesOf(status.stx_mode);
  data->size = is_folder || is_link ? 0 : status.stx_size;
  data->times.last_access = ToFileTime(status.stx_atime);
  data->times.last_write = ToFileTime(status.stx_mtime);
  // Not every file system remembers when a file was made.
  data->times.creation =
      status.stx_mask & STATX_BTIME ? ToFileTime(status.stx_btime) : data->times.last_write;
  return true;
}

bool QueryStatusOfName(const std::string& path, FileAttributeData* data) {
  FileAttributeData own;
  if (!QueryStatus(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, &own)) return false;
  *data = own;
  // QueryStatus writes to `data` only on success, so a link that leads nowhere keeps its own
  // status from above.
  if (own.attributes & FileAttribute::kSymbolicLink && QueryStatus(AT_FDCWD, path.c_str(), 0, data))
    data->attributes |= FileAttribute::kSymbolicLink;
  return true;
}

bool LeadsTo(const std::string& path, int descriptor) {
  struct stat named, opened;
  // Device and inode together identify a file; the open descriptor keeps its inode number from
  // being given to another one.
  return stat(path.c_str(), &named) == 0 && fstat(descriptor, &opened) == 0 &&
         named.st_dev == opened.st_dev && named.st_ino == opened.st_ino;
}

int FlushFolder(const std::string& folder, int descriptor) {
  int opened = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (opened < 0 && (descriptor < 0 || syncfs(descriptor) != 0)) return FailWithErrno(errno, folder);
  if (opened < 0) return 0;
  int result = fsync(opened);
  // Worked out before close, which may change errno.
  int error = result == 0 || errno == EINVAL ? 0 : ErrorFromErrno(errno);  // EINVAL: nothing to flush there
  close(opened);
  return error ? FailWith(error) : 0;
}

}  // namespace tarn::platform
