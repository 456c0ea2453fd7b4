#include "platform/files/kept_descriptor.h"

#include <fcntl.h>
#include <linux/close_range.h>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <set>

namespace tarn::platform {

namespace {

class KeptDescriptors {
 public:
  static KeptDescriptors& All() {
    static auto& all = *new KeptDescriptors;  // used until the process ends
    return all;
  }

  KeptDescriptors() {
    pthread_atfork([] { All().mutex_.lock(); }, [] { All().mutex_.unlock(); }, [] { All().CloseCopies(); });
  }

  void Add(int descriptor) {
    std::lock_guard lock(mutex_);
    open_.insert(descriptor);
    gone_.erase(descriptor);
  }
  // False for one that this process has only inherited, and closed.
  bool Remove(int descriptor) {
    std::lock_guard lock(mutex_);
    open_.erase(descriptor);
    return gone_.erase(descriptor) == 0;
  }

 private:
  // In the child, whose only thread this is.
  void CloseCopies() {
    for (int descriptor : open_) close(descriptor);
    gone_.swap(open_);  // without taking memory
    open_.clear();
    mutex_.unlock();
  }

  std::mutex mutex_;  // guards all below; held while the process forks
  std::set<int> open_, gone_;
};

thread_local bool has_own_descriptors = false;  // the numbers mean others then

// A thread sanitizer would take such a number for the process's, and report a race.
int Close(int descriptor) {
  return has_own_descriptors ? static_cast<int>(syscall(SYS_close, descriptor)) : close(descriptor);
}

}  // namespace

int KeptDescriptor(int descriptor) {
  if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
  const int kept = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int error = errno;
  Close(descriptor);
  errno = error;
  return kept;
}

void CloseInChildren(int descriptor) {
  if (descriptor >= 0 && !has_own_descriptors) KeptDescriptors::All().Add(descriptor);
}

bool ForgetKept(int descriptor) {
  return has_own_descriptors || KeptDescriptors::All().Remove(descriptor);
}

int CloseKept(int descriptor) {
  return ForgetKept(descriptor) ? Close(descriptor) : 0;
}

void LeaveDescriptors() {
  has_own_descriptors = syscall(SYS_close_range, 0, ~0u, CLOSE_RANGE_UNSHARE) == 0;
}

}  // namespace tarn::platform
