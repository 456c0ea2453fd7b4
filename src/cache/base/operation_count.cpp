#include "cache/base/operation_count.h"

namespace tarn {

void OperationCount::Open() {
  std::lock_guard lock(mutex_);
  inside_ &= ~kClosed;
}

void OperationCount::Close() {
  std::unique_lock lock(mutex_);
  inside_ |= kClosed;
  empty_.wait(lock, [this] { return inside_ == kClosed; });
}

bool OperationCount::Enter() {
  uint32_t inside = inside_;
  while ((inside & kClosed) == 0)
    if (inside_.compare_exchange_weak(inside, inside + 1)) return true;
  return false;
}

void OperationCount::Leave() {
  uint32_t inside = inside_;
  while ((inside & kClosed) == 0)
    if (inside_.compare_exchange_weak(inside, inside - 1)) return;
  std::lock_guard lock(mutex_);
  if (--inside_ == kClosed) empty_.notify_all();  // under the lock: who waits may destroy this at once
}

}  // namespace tarn
