/*
 * Counts the running tasks under a mutex and queues those that can't begin; End() counts waiters
 * in before it resumes them, so that nobody slips ahead.
 */
#include "platform/driver/turn.h"

#include <vector>

#include "platform/driver/task.h"

namespace tarn::platform::driver {

bool Turn::Begin(std::coroutine_handle<> task, bool alone) {
  std::lock_guard lock(mutex_);
  if (!waiters_.empty() || !IsFree(alone)) {
    waiters_.push_back({task, alone});
    return false;
  }
  ++running_;
  is_alone_ = alone;
  return true;
}

void Turn::End() {
  std::vector<std::coroutine_handle<>> next;
  {
    std::lock_guard lock(mutex_);
    if (--running_ == 0) is_alone_ = false;
    while (!waiters_.empty() && IsFree(waiters_.front().alone)) {
      next.push_back(waiters_.front().task);
      ++running_;
      is_alone_ = waiters_.front().alone;
      waiters_.pop_front();
    }
  }
  // Outside the lock, since a resumed task may end its turn and take mutex_ again.
  for (std::coroutine_handle<> task : next) Resume(task);
}

}  // namespace tarn::platform::driver
