#include "netlib/base/containers/locked_slot_table.h"

#include "platform/clock/times.h"

namespace tarn {

void LockedSlotTable::Keep(std::shared_ptr<const void> value) {
  constexpr size_t kMostOldValues = 126;
  constexpr uint64_t kShortestLife = 10'000;

  std::lock_guard lock(mutex_);
  uint64_t now = platform::GetTickCount64();
  slots_.push_back({std::move(value), now});
  while (slots_.size() > kMostOldValues && now - slots_.front().returned_at > kShortestLife)
    slots_.pop_front();
}

}  // namespace tarn
