/*
 * Grants turns from one atomic word while nobody waits, and through a queue under the mutex once
 * somebody does. Begin() tries BeginAtOnce() first and then sets kWaited, which makes
 * BeginAtOnce() fail and sends End() to the queue. End() takes the turn on behalf of the waiters
 * at the front until one doesn't fit, and then resumes them.
 */
#include "platform/driver/tasks/turn.h"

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

bool Turn::Begin(Waiting& waiting) {
  if (BeginAtOnce(waiting.alone_)) return true;
  std::lock_guard lock(mutex_);
  state_ |= kWaited;  // who ends from here on looks at the waiters
  // Tried again, since the last holder may have ended before kWaited was set, and would then wake
  // nobody.
  bool begins = first_ == nullptr && TakeIfFree(waiting.alone_);
  if (begins) {
    state_ &= ~uint32_t{kWaited};
  } else {
    *end_ = &waiting;
    end_ = &waiting.next_;
  }
  return begins;
}

void Turn::End() {
  uint32_t ended = (state_ & kAlone) ? kAlone + kOne : uint32_t{kOne};
  if (!(state_.fetch_sub(ended) & kWaited)) return;
  Waiting* begins = nullptr;
  {
    std::lock_guard lock(mutex_);
    Waiting** last = &begins;
    for (; first_ != nullptr && TakeIfFree(first_->alone_); first_ = first_->next_) {
      *last = first_;
      last = &first_->next_;
    }
    *last = nullptr;
    if (first_ == nullptr) {
      end_ = &first_;
      state_ &= ~uint32_t{kWaited};
    }
  }
  while (begins != nullptr) Resume(std::exchange(begins, begins->next_)->task_);
}

}  // namespace tarn::platform::driver
