#include "platform/system/machine_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <mutex>
#include <string>

#include "platform/files/kept_descriptor.h"
#include "platform/files/machine.h"

namespace tarn::platform {

namespace {

std::recursive_mutex mutex;  // guards what follows, and is the lock between threads
std::atomic<int> depth{0};   // may be read without it
int lock_file = -1;

// A machine whose folder can't be written has nothing to change there either, so the threads' lock has to do.
int LockFile() {
  const std::string folder = Machine::Current().MakeStateFolder();
  int file = KeptDescriptor(open((folder + "/lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  while (file >= 0 && flock(file, LOCK_EX) != 0 && errno == EINTR) {
  }
  return file;
}

}  // namespace

bool IsMachineLockedElsewhere() {
  if (depth > 0) return false;
  const std::string name = Machine::Current().StateFolder() + "/lock";
  const int file = open(name.c_str(), O_RDONLY | O_CLOEXEC);
  const bool is_locked = file >= 0 && flock(file, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
  if (file >= 0) close(file);
  return is_locked;
}

MachineLock::MachineLock() {
  mutex.lock();
  if (depth++ == 0) lock_file = LockFile();
}

MachineLock::~MachineLock() {
  if (--depth == 0 && lock_file >= 0) {
    flock(lock_file, LOCK_UN);  // a process that was forked meanwhile has a copy
    close(lock_file);
  }
  mutex.unlock();
}

}  // namespace tarn::platform
