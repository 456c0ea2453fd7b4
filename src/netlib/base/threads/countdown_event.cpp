#include "netlib/base/threads/countdown_event.h"

#include <mutex>

namespace tarn {

// Guards every count, and keeps each event in step with it. A lock in the object would still be in use
// when the thread that waited destroys the object.
static std::mutex counts_mutex;

void CountdownEvent::Add(int32_t amount) {
  std::lock_guard lock(counts_mutex);
  count_ += amount;
  Signal();
}

void CountdownEvent::Set(int32_t count) {
  std::lock_guard lock(counts_mutex);
  count_ = count;
  Signal();
}

int32_t CountdownEvent::Count() const {
  std::lock_guard lock(counts_mutex);
  return count_;
}

void CountdownEvent::Signal() {
  count_ == 0 ? zero_.Set() : zero_.Reset();
}

}  // namespace tarn
