// Events that threads wait for, one or several at once. An event is signalled or not; a thread that waits
// for it goes on as soon as it is. Each change reaches those who wait at that moment, even when the event
// is reset before they run. An event may be destroyed as soon as nobody waits, also by whom its Set()
// just woke.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tarn::platform {

constexpr uint32_t kWaitForever = 0xFFFFFFFF;
constexpr int kWaitFailed = -1;

// An automatic event lets one thread pass and is reset by that; a manual one stays until Reset().
enum class EventReset { kManual, kAutomatic };

class Event {
 public:
  explicit Event(EventReset reset, bool signalled = false) : reset_(reset), signalled_(signalled) {}
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;

  void Set();
  void Reset();

  // False when the time is over.
  bool Wait(uint32_t milliseconds = kWaitForever);

 private:
  friend class Waiter;

  const EventReset reset_;
  bool signalled_;
  std::vector<class Waiter*> waiters_;  // in the order in which they came
};

// For one of the events: the lowest index that is signalled; only that event counts as waited for. For
// all: 0, once they are signalled at the same time. SystemError::kWaitTimeout when the time is over, and
// kWaitFailed for no events.
int WaitForMultipleObjects(std::span<Event* const> events, bool wait_for_all, uint32_t milliseconds);

}  // namespace tarn::platform
