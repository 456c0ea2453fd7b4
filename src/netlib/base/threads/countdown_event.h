// A count, and an event that is signalled exactly while the count is 0. Whoever waited for it may destroy
// it at once, even while the thread that counted down to 0 is still inside the call.
#pragma once

#include <cstdint>

#include "netlib/base/threads/waitable_event.h"

namespace tarn {

class CountdownEvent {
 public:
  explicit CountdownEvent(int32_t count = 0) : count_(count), zero_(EventReset::kManual, count == 0) {}

  void Add(int32_t amount);  // a negative amount counts down
  void Set(int32_t count);

  int32_t Count() const;
  bool IsZero() const { return Count() == 0; }

  // To wait for, alone or with others; only the count signals it.
  WaitableEvent& Zero() { return zero_; }

 private:
  void Signal();

  int32_t count_;
  WaitableEvent zero_;
};

}  // namespace tarn
