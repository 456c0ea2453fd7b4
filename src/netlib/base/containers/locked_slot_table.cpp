#include "netlib/base/containers/locked_slot_table.h"

#include <algorithm>

#include "platform/clock/times.h"

namespace tarn {

const std::u16string& LockedSlotTable::Add(std::u16string text) {
  constexpr size_t kMostOldTexts = 126;
  constexpr uint64_t kShortestLife = 10'000;

  std::lock_guard lock(mutex_);
  const uint64_t now = platform::GetTickCount64();
  // Who asks in a loop gets one text, not one for each round. Only the latest are looked through.
  const auto last = slots_.rbegin() + static_cast<ptrdiff_t>(std::min(slots_.size(), kMostOldTexts));
  const auto same = std::find_if(slots_.rbegin(), last, [&](const Slot& slot) { return *slot.text == text; });
  Slot slot;
  if (same != last) {
    slot = std::move(*same);
    slots_.erase(std::prev(same.base()));
  } else {
    slot.text = std::make_unique<const std::u16string>(std::move(text));
  }
  slot.returned_at = now;
  slots_.push_back(std::move(slot));
  while (slots_.size() > kMostOldTexts && now - slots_.front().returned_at > kShortestLife)
    slots_.pop_front();
  return *slots_.back().text;
}

}  // namespace tarn
