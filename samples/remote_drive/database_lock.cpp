#include "database_lock.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <thread>

namespace {

// As SQLite names them. Who has the first one lets nobody begin, and waits for the others with the second one.
struct Place {
  off_t start, length;
};
constexpr Place kPending{0x40000000, 1}, kShared{0x40000002, 510};

int Borrow(const Use& use) {
  const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, use.process, 0)));
  return process.IsOpen() ? static_cast<int>(syscall(SYS_pidfd_getfd, process.Get(), use.descriptor, 0)) : -1;
}

bool Lock(const Descriptor& file, const Place& place) {
  constexpr std::chrono::milliseconds kLongest{200}, kStep{5};
  struct flock lock = {};
  lock.l_type = F_WRLCK;
  lock.l_whence = SEEK_SET;
  lock.l_start = place.start;
  lock.l_len = place.length;
  for (auto waited = kStep; fcntl(file.Get(), F_SETLK, &lock) != 0; waited += kStep) {
    if (waited > kLongest) return false;
    std::this_thread::sleep_for(kStep);
  }
  return true;
}

}  // namespace

DatabaseLock::DatabaseLock(const Use& use) : file_(Borrow(use)) {
  std::error_code ended;
  const std::string link = "/proc/self/fd/" + std::to_string(file_.Get());
  if (!file_.IsOpen() || WithoutMark(std::filesystem::read_symlink(link, ended)) != use.name) return;
  is_refused_ = !Lock(file_, kPending) || !Lock(file_, kShared);
}

// The system may have its size and bytes as they were, and hears of the change only by and by.
DatabaseLock::~DatabaseLock() {
  if (!file_.IsOpen() || is_refused_) return;
  struct statx now;
  (void)statx(file_.Get(), "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_SIZE, &now);
  (void)posix_fadvise(file_.Get(), 0, 0, POSIX_FADV_DONTNEED);
}
