#include "nfs/state/change_number.h"

#include <algorithm>

#include "platform/clock/times.h"

namespace tarn::nfs {

void ChangeNumber::Hear(Teller teller, uint64_t state, int64_t modification_time, bool* lists_all) {
  // Within a step of the file system's clock the file may change again, and have the same time: no file system has longer ones.
  constexpr uint64_t kLongestStep = 30'000'000, kUsualStep = 200'000;
  constexpr int64_t kSecond = 10'000'000;
  const uint64_t now = platform::GetSystemTimeAsFileTime();
  const auto is_within = [&](uint64_t step) {
    return modification_time < 0 || static_cast<uint64_t>(modification_time) + step >= now;
  };
  const bool is_fresh = is_within(kLongestStep);
  state |= 1;  // 0: none was heard
  const bool is_first = value_ == 0 && !is_noted_;
  const bool is_step_over = is_unsure_ && !is_fresh;
  const bool has_time = modification_time > static_cast<int64_t>(platform::kUnixEpoch);
  *lists_all |= has_time && state == states_[teller == kAnswer ? kListing : kAnswer];
  // A file can come back as it was, with its time, and only the other one has heard of what was there in between.
  const bool is_known = state == states_[newest_] || (!*lists_all && state == states_[teller]);
  const bool is_same = !is_noted_ && !is_step_over && is_known;
  // What a program has just changed, or a clock of whole seconds tells, counts once more later. Else what it writes next would
  // never show, as the last photos that somebody puts on a FAT disk.
  const bool is_others = !is_same && !is_noted_ && is_within(kUsualStep);
  is_unsure_ = is_fresh && (modification_time % kSecond == 0 || is_others || (is_same && is_unsure_));
  if (is_noted_) states_ = {};
  is_noted_ = false;
  states_[teller] = state;
  newest_ = teller;
  if (is_same) return;
  if (is_first && !is_fresh) {
    value_ = state ^ 1;  // even, while times are odd
  } else {
    seen_ = std::max(now, seen_ + 1);
    value_ = seen_ << 1 | 1;
  }
}

}  // namespace tarn::nfs
