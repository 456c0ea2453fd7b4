#include "cache/base/status.h"

#include <mutex>
#include <shared_mutex>
#include <utility>

namespace tarn {

void LastActivity::Record(int32_t operation, const std::u16string& file_id) {
  {
    std::shared_lock lock(lock_);  // most often it is the same again
    if (last_.operation == operation && last_.file_id == file_id) return;
  }
  std::lock_guard lock(lock_);
  last_ = {operation, file_id};
}

bool LastActivity::TakeReport(CacheActivity* activity) {
  std::lock_guard lock(lock_);
  const bool is_idle = last_.operation == CacheActivity::kNone;
  if (is_idle && std::exchange(is_idle_reported_, true)) return false;
  *activity = {last_.operation, std::exchange(last_.file_id, {})};
  return true;
}

}  // namespace tarn
