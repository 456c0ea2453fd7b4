#include "platform/driver/tasks/turn.h"

#include <vector>

#include "platform/driver/tasks/task.h"

namespace tarn::platform::driver {

bool Turn::BeginAtOnce(bool alone) {
  uint32_t state = state_;
  if (alone) {
    state = 0;
    return state_.compare_exchange_strong(state, kAlone + kOne);
  }
  while (!(state & (kAlone | kWaited)))
    if (state_.compare_exchange_weak(state, state + kOne)) return true;
  return false;
}

// Meanwhile others can only end.
bool Turn::TakeIfFree(bool alone) {
  uint32_t state = state_;
  if (alone ? (state & kRunning) != 0 : (state & kAlone) != 0) return false;
  state_ += alone ? kAlone + kOne : uint32_t{kOne};
  return true;
}

bool Turn::Begin(std::coroutine_handle<> task, bool alone) {
  if (BeginAtOnce(alone)) return true;
  std::lock_guard lock(mutex_);
  state_ |= kWaited;  // who ends from here on looks at the waiters
  bool begins = waiters_.empty() && TakeIfFree(alone);
  if (!begins)
    waiters_.push_back({task, alone});
  else
    state_ &= ~uint32_t{kWaited};
  return begins;
}

void Turn::End() {
  uint32_t ended = (state_ & kAlone) ? kAlone + kOne : uint32_t{kOne};
  if (!(state_.fetch_sub(ended) & kWaited)) return;
  std::vector<std::coroutine_handle<>> next;
  {
    std::lock_guard lock(mutex_);
    while (!waiters_.empty() && TakeIfFree(waiters_.front().alone)) {
      next.push_back(waiters_.front().task);
      waiters_.pop_front();
    }
    if (waiters_.empty()) state_ &= ~uint32_t{kWaited};
  }
  for (std::coroutine_handle<> task : next) Resume(task);
}

}  // namespace tarn::platform::driver
