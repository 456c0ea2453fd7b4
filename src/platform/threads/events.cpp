#include "platform/threads/events.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include "platform/errors.h"

namespace tarn::platform {

// One for all events: a wait for several sees them at one moment, and Set() touches nothing of an event
// once the woken thread can run.
static std::mutex events_mutex;

// A thread that waits. All members are used under events_mutex.
class Waiter {
 public:
  Waiter(std::span<Event* const> events, bool wait_for_all) : events_(events), wait_for_all_(wait_for_all) {}

  int Wait(uint32_t milliseconds);

  // When the events suffice, consumes them, leaves their lists and wakes the thread.
  bool TryFinish();

 private:
  bool IsFinished() const { return result_ != kWaitFailed; }
  void Finish(int result);

  const std::span<Event* const> events_;
  const bool wait_for_all_;
  int result_ = kWaitFailed;
  std::condition_variable finished_;
};

int Waiter::Wait(uint32_t milliseconds) {
  std::unique_lock lock(events_mutex);
  if (TryFinish()) return result_;
  if (milliseconds == 0) return SystemError::kWaitTimeout;

  for (Event* event : events_) event->waiters_.push_back(this);
  auto is_finished = [this] { return IsFinished(); };
  if (milliseconds == kWaitForever) {
    finished_.wait(lock, is_finished);
  } else if (!finished_.wait_for(lock, std::chrono::milliseconds(milliseconds), is_finished)) {
    Finish(SystemError::kWaitTimeout);
  }
  return result_;
}

bool Waiter::TryFinish() {
  auto is_signalled = [](const Event* event) { return event->signalled_; };
  auto consume = [](Event* event) { event->signalled_ = event->reset_ == EventReset::kManual; };
  if (wait_for_all_) {
    if (!std::ranges::all_of(events_, is_signalled)) return false;
    std::ranges::for_each(events_, consume);
    Finish(0);
  } else {
    auto first = std::ranges::find_if(events_, is_signalled);
    if (first == events_.end()) return false;
    consume(*first);
    Finish(static_cast<int>(first - events_.begin()));
  }
  return true;
}

void Waiter::Finish(int result) {
  result_ = result;
  for (Event* event : events_) std::erase(event->waiters_, this);
  finished_.notify_one();
}

void Event::Set() {
  std::lock_guard lock(events_mutex);
  signalled_ = true;
  for (size_t next = 0; signalled_ && next < waiters_.size();) {
    if (!waiters_[next]->TryFinish()) ++next;  // else it left the list
  }
}

void Event::Reset() {
  std::lock_guard lock(events_mutex);
  signalled_ = false;
}

bool Event::Wait(uint32_t milliseconds) {
  Event* const self = this;
  return Waiter({&self, 1}, false).Wait(milliseconds) == 0;
}

int WaitForMultipleObjects(std::span<Event* const> events, bool wait_for_all, uint32_t milliseconds) {
  if (events.empty()) return kWaitFailed;
  return Waiter(events, wait_for_all).Wait(milliseconds);
}

}  // namespace tarn::platform
