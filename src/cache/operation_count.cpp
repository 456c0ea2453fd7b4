#include "cache/operation_count.h"

namespace tarn {

void OperationCount::Open() {
  std::lock_guard lock(mutex_);
  is_open_ = true;
}

void OperationCount::Close() {
  std::unique_lock lock(mutex_);
  is_open_ = false;
  empty_.wait(lock, [this] { return inside_ == 0; });
}

bool OperationCount::Enter() {
  std::lock_guard lock(mutex_);
  inside_ += is_open_;
  return is_open_;
}

void OperationCount::Leave() {
  std::lock_guard lock(mutex_);
  if (--inside_ == 0) empty_.notify_all();  // under the lock: who waits may destroy this at once
}

}  // namespace tarn
