/*
 * Opens files, keeps handles out of each other's way with flock, and reads, writes, resizes, locks
 * and flushes through the descriptor in File::State. CreateFile opens first; Admit then checks the
 * kind of file, the read-only bit and the share lock, and last whether the name still leads to
 * what was opened. Only after that is an existing file emptied and the state handed to the File.
 * The state also remembers whether the name is new, which makes FlushFileBuffers flush the folder
 * once as well.
 */
#include "platform/files/files.h"

#include <fcntl.h>
#include <limits.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <utility>

#include "platform/errors.h"
#include "platform/files/faults.h"
#include "platform/files/host_status.h"
#include "platform/files/in_use.h"
#include "platform/files/kept_descriptor.h"
#include "platform/files/paths.h"

namespace tarn::platform {

// Owned by one File at a time. After Close the descriptor is -1, so the destructor doesn't close
// the same number again.
struct File::State {
  int descriptor;
  std::atomic<bool> name_is_new;  // the folder's entry has yet to be flushed

  ~State() {
    if (descriptor >= 0) Close();
  }
  // Others may have copies of the descriptor, as forked children do: they would go on holding the locks.
  int Close() {
    const int closed = std::exchange(descriptor, -1);
    if (!ForgetKept(closed)) return 0;
    // The zeros left in the other fields mean from the start of the file, with length 0 for
    // everything to its end; F_OFD_SETLK also demands an l_pid of 0.
    struct flock all {};
    all.l_type = F_UNLCK;
    fcntl(closed, F_OFD_SETLK, &all);
    flock(closed, LOCK_UN);
    return close(closed);
  }
};

namespace {

int FailErrno() {
  return FailWith(ErrorFromErrno(errno));
}

// Repeats a system call that a signal interrupted.
template <typename Call>
auto Retry(Call call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

int OpenFlags(unsigned access) {
  // Indexed by FileAccess: kAttributes, 0, gives O_PATH, which needs no right to read the file;
  // kReadWrite, 1 | 2 = 3, gives O_RDWR.
  constexpr int kFlags[] = {O_PATH, O_RDONLY, O_WRONLY, O_RDWR};
  return kFlags[access] | O_CLOEXEC | O_NOCTTY;
}

int Open(const std::string& path, const FileOptions& options, bool* created) {
  int flags = OpenFlags(options.access) | (options.appends ? O_APPEND : 0);
  // The mode binds later opens only, so a new file of 0444 can still be written through this
  // descriptor. With owner_only, 0666 becomes 0600 and 0444 becomes 0400.
  mode_t mode = options.read_only_attribute ? 0444 : 0666;
  if (options.owner_only) mode &= S_IRWXU;
  *created = options.disposition == Disposition::kCreateNew;
  const auto open_with = [&](int more) {
    return KeptDescriptor(Retry([&] { return open(path.c_str(), flags | more, mode); }));
  };
  if (*created) return open_with(O_CREAT | O_EXCL);
  // Tried without O_CREAT first, because O_CREAT alone doesn't tell whether the file was already
  // there.
  int descriptor = open_with(0);
  if (descriptor >= 0 || errno != ENOENT || options.disposition == Disposition::kOpenExisting)
    return descriptor;
  *created = true;
  // No O_EXCL here: if somebody makes the file between the two calls, it is opened instead of
  // reported as an error.
  return open_with(O_CREAT);
}

// Whether another process has the file open for writing. A lease that the kernel refuses says so; where leases
// are not allowed, the share locks have to do.
bool IsBeingWritten(int descriptor) {
  // Should somebody open the file meanwhile, the kernel's default signal would end the process.
  fcntl(descriptor, F_SETSIG, SIGURG);
  if (fcntl(descriptor, F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
  // A lease that stayed would hold up the next one who opens the file for writing.
  fcntl(descriptor, F_SETLEASE, F_UNLCK);
  return false;
}

// Handles that share hold LOCK_SH together, while kNone asks for LOCK_EX, which any other lock
// refuses. The lock belongs to the open file and lasts until the State is closed.
int TakeShareLock(int descriptor, const FileOptions& options) {
  int lock = options.share == FileShare::kNone ? LOCK_EX : LOCK_SH;
  // A file system without such locks can't enforce share modes; its files open all the same.
  if (flock(descriptor, lock | LOCK_NB) != 0 && errno == EWOULDBLOCK) return SystemError::kSharingViolation;
  // The kernel gives a read lease only on a descriptor open for reading alone, so a handle that
  // also writes can't ask this way.
  if (options.share == FileShare::kRead && options.access == FileAccess::kRead && IsBeingWritten(descriptor))
    return SystemError::kSharingViolation;
  return 0;
}

bool Empty(int descriptor) {
  struct stat status;
  // Pipes, devices and the like have no length to cut and count as emptied.
  return fstat(descriptor, &status) == 0 && (!S_ISREG(status.st_mode) || ftruncate(descriptor, 0) == 0);
}

// Decides about a file that was just opened. kRetry: another one took its name before it could be locked.
enum class Admission { kGranted, kRetry, kRefused };

Admission Admit(const std::string& path, int descriptor, const FileOptions& options, bool created,
                int* error) {
  auto refuse = [error](int code) {
    *error = code;
    return Admission::kRefused;
  };
  struct stat status;
  if (fstat(descriptor, &status) != 0) return refuse(ErrorFromErrno(errno));
  if (S_ISDIR(status.st_mode) && !options.folders_too) return refuse(SystemError::kAccessDenied);
  // Such handles take no share lock; flock wouldn't accept an O_PATH descriptor anyway.
  if (!S_ISREG(status.st_mode) || options.access == FileAccess::kAttributes) return Admission::kGranted;
  bool writes = (options.access & FileAccess::kWrite) != 0;
  // A file just made with read_only_attribute has no write bit either, but its maker must be able
  // to fill it.
  if (writes && !created && IsReadOnly(status.st_mode)) return refuse(SystemError::kAccessDenied);
  if (int violation = TakeShareLock(descriptor, options)) return refuse(violation);
  // Asked only with the lock in hand: an earlier answer could be outdated by the time the lock was
  // taken.
  return LeadsTo(path, descriptor) ? Admission::kGranted : Admission::kRetry;
}

// Writes everything through `write_some`, which is given a part and the bytes already written.
template <typename WriteSome>
int WriteAll(const void* bytes, size_t count, WriteSome write_some) {
  const char* next = static_cast<const char*>(bytes);
  for (size_t done = 0; done < count;) {
    // A call may take less than it was given: if 6 of 10 bytes go out, the next round offers 4
    // from next + 6.
    ssize_t written = Retry([&] { return write_some(next + done, count - done, done); });
    if (written < 0) return FailErrno();
    // Without this a call that takes nothing would be repeated forever.
    if (written == 0) return FailWith(SystemError::kDiskFull);
    done += static_cast<size_t>(written);
  }
  return 0;
}

// The folder that holds the file now, wherever both have moved since it was opened; empty when the host doesn't tell.
std::string CurrentFolder(int descriptor) {
  char path[PATH_MAX];
  std::string link = "/proc/self/fd/" + std::to_string(descriptor);
  // readlink puts no zero at the end, so the length has to bound the string.
  ssize_t length = readlink(link.c_str(), path, sizeof path);
  return length < 0 ? std::string() : HostFolderOf(std::string(path, static_cast<size_t>(length)));
}

timespec ToTimespec(FileTime time) {
  if (time == 0) return {.tv_sec = 0, .tv_nsec = UTIME_OMIT};
  // Seconds are signed and rounded down, which keeps the nanoseconds positive: one tick of 100 ns
  // before 1970 becomes -1 second and 999999900 ns.
  int64_t since_1601 = static_cast<int64_t>(time / kFileTimePerSecond);
  return {.tv_sec = since_1601 - static_cast<int64_t>(kUnixEpoch / kFileTimePerSecond),
          .tv_nsec = static_cast<long>(time % kFileTimePerSecond * 100)};
}

int SetByteLock(int descriptor, short type) {
  // Locks of this kind belong to the open file, not to the process, so two handles within one
  // process keep each other out too.
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = 0;
  lock.l_len = 1;
  if (fcntl(descriptor, F_OFD_SETLK, &lock) == 0) return 0;
  return FailWith(errno == EAGAIN || errno == EACCES ? SystemError::kLockViolation : ErrorFromErrno(errno));
}

}  // namespace

File::File() = default;
File::~File() = default;
File::File(File&& other) noexcept = default;
File& File::operator=(File&& other) noexcept = default;

int File::Descriptor() const {
  return state_ ? state_->descriptor : -1;
}

int CreateFile(const char16_t* name, const FileOptions& options, File* file) {
  // Let go first, so that this File's own old share lock can't refuse the new open.
  file->state_.reset();
  if ((options.access & FileAccess::kWrite) && UseOfFile(name) != FileUse::kNone)
    return FailWith(SystemError::kSharingViolation);
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  if (options.access & FileAccess::kWrite)
    if (int error = CountFileChange()) return error;
  for (int attempt = 1;; ++attempt) {
    bool created = false;
    int descriptor = Open(path, options, &created);
    if (descriptor < 0 && errno == EEXIST) return FailWith(SystemError::kFileExists);
    if (descriptor < 0) return FailWithErrno(errno, path);
    // Owns the descriptor from here on: each return below, and each new attempt, closes it and
    // drops its lock.
    std::unique_ptr<File::State> state(new File::State{descriptor, created});
    CloseInChildren(descriptor);
    int error = 0;
    Admission admission = Admit(path, descriptor, options, created, &error);
    if (admission == Admission::kRefused) return FailWith(error);
    if (admission == Admission::kRetry && attempt < kAttemptsAtName) continue;
    if (admission == Admission::kRetry) return FailWith(SystemError::kSharingViolation);
    // Opening with O_TRUNC would have emptied the file before its share lock was asked for.
    if (options.disposition == Disposition::kCreateAlways && !Empty(descriptor)) return FailErrno();
    file->state_ = std::move(state);
    return 0;
  }
}

bool HasName(const File& file, const char16_t* name) {
  const int last_error = GetLastError();
  std::string path;
  const bool has_name = HostPath(name, &path) == 0 && LeadsTo(path, file.Descriptor());
  // A name that can't be resolved only means no here, so the caller's last error is put back.
  SetLastError(last_error);
  return has_name;
}

int CloseHandle(File* file) {
  if (!file->IsOpen()) return FailWith(SystemError::kInvalidHandle);
  std::unique_ptr<File::State> state = std::move(file->state_);
  // On Linux the descriptor is gone even after EINTR; a second close could hit a number that
  // another thread has just been given.
  return state->Close() == 0 || errno == EINTR ? 0 : FailErrno();
}

int ReadFile(const File& file, void* buffer, size_t count, size_t* read) {
  ssize_t result = Retry([&] { return ::read(file.Descriptor(), buffer, count); });
  if (result < 0) return FailErrno();
  *read = static_cast<size_t>(result);
  return 0;
}

int WriteFile(const File& file, const void* bytes, size_t count) {
  return WriteAll(bytes, count, [&](const char* part, size_t size, size_t) {
    return write(file.Descriptor(), part, size);
  });
}

int ReadFile(const File& file, uint64_t offset, void* buffer, size_t count, size_t* read) {
  size_t done = 0;
  while (done < count) {
    ssize_t result = Retry([&] {
      return pread(file.Descriptor(), static_cast<char*>(buffer) + done, count - done,
                   static_cast<off_t>(offset + done));
    });
    if (result < 0) return FailErrno();
    // Only 0 means the end, a short read just goes on. With 10 bytes asked for and 4 left, the
    // calls give 4 and 0, and the caller gets 4.
    if (result == 0) break;
    done += static_cast<size_t>(result);
  }
  *read = done;
  return 0;
}

int WriteFile(const File& file, uint64_t offset, const void* bytes, size_t count) {
  return WriteAll(bytes, count, [&](const char* part, size_t size, size_t done) {
    return pwrite(file.Descriptor(), part, size, static_cast<off_t>(offset + done));
  });
}

int SetFilePointer(const File& file, int64_t distance, SeekFrom from, int64_t* position) {
  // In the order of SeekFrom, whose value is the index.
  constexpr int kWhence[] = {SEEK_SET, SEEK_CUR, SEEK_END};
  off_t result = lseek(file.Descriptor(), distance, kWhence[static_cast<int>(from)]);
  if (result < 0) return FailErrno();
  *position = result;
  return 0;
}

int GetFileSize(const File& file, uint64_t* size) {
  struct stat status;
  if (fstat(file.Descriptor(), &status) != 0) return FailErrno();
  *size = static_cast<uint64_t>(status.st_size);
  return 0;
}

int SetEndOfFile(const File& file, uint64_t size) {
  uint64_t old_size = 0;
  if (int error = GetFileSize(file, &old_size)) return error;
  int descriptor = file.Descriptor();
  if (size > old_size) {
    off_t start = static_cast<off_t>(old_size), length = static_cast<off_t>(size - old_size);
    // fallocate reserves blocks and moves the end, where ftruncate would only leave a hole. From
    // 4096 to 10000 bytes it starts at 4096 with length 5904.
    if (Retry([&] { return fallocate(descriptor, 0, start, length); }) == 0) return 0;
    if (errno != EOPNOTSUPP && errno != ENOSYS) {
      // Taken before ftruncate, which may change errno.
      int error = ErrorFromErrno(errno);
      (void)!ftruncate(descriptor, start);  // it may have grown as far as there was room
      return FailWith(error);
    }
  }
  // Shrinks the file, leaves an equal size as it is, or grows it without a reservation where
  // fallocate isn't supported.
  return Retry([&] { return ftruncate(descriptor, static_cast<off_t>(size)); }) == 0 ? 0 : FailErrno();
}

int FlushFileBuffers(const File& file) {
  // Not repeated after EINTR: only the first answer can be believed.
  if (fdatasync(file.Descriptor()) != 0) return FailErrno();
  File::State& state = *file.state_;
  if (!state.name_is_new) return 0;
  if (int error = FlushFolder(CurrentFolder(state.descriptor), state.descriptor)) return error;
  // Cleared only after success, so that a later call tries the folder again.
  state.name_is_new = false;
  return 0;
}

int LockFile(const File& file) {
  int flags = fcntl(file.Descriptor(), F_GETFL);
  if (flags < 0) return FailErrno();
  // The kernel refuses a write lock on a descriptor that can't write, so such a handle takes the
  // shared kind.
  return SetByteLock(file.Descriptor(), (flags & O_ACCMODE) == O_RDONLY ? F_RDLCK : F_WRLCK);
}

int UnlockFile(const File& file) {
  return SetByteLock(file.Descriptor(), F_UNLCK);
}

int GetFileTime(const File& file, FileTimes* times) {
  FileAttributeData data;
  if (!QueryStatus(file.Descriptor(), "", AT_EMPTY_PATH, &data)) return FailErrno();
  *times = data.times;
  return 0;
}

int SetFileTime(const File& file, const FileTimes& times) {
  timespec values[] = {ToTimespec(times.last_access), ToTimespec(times.last_write)};
  // The empty path means the descriptor itself. Unlike futimens, this also takes the O_PATH
  // descriptor of a handle opened for kAttributes.
  return utimensat(file.Descriptor(), "", values, AT_EMPTY_PATH) == 0 ? 0 : FailErrno();
}

}  // namespace tarn::platform
