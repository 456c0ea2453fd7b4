#include "nfs/state/change_number.h"

#include <algorithm>

#include "platform/clock/times.h"

namespace tarn::nfs {

void ChangeNumber::Hear(Teller teller, uint64_t state, int64_t modification_time) {
  // Within a step of the file system's clock the file may change again, and have the same time: no file system has longer ones.
  constexpr uint64_t kLongestStep = 30'000'000;
  state |= 1;  // 0: none was heard
  const bool is_first = value_ == 0 && !is_noted_;
  const bool is_same = !is_noted_ && (state == states_[0] || state == states_[1]);
  if (is_noted_) states_ = {};
  is_noted_ = false;
  states_[teller] = state;
  if (is_same) return;
  const uint64_t now = platform::GetSystemTimeAsFileTime();
  if (is_first && modification_time >= 0 && static_cast<uint64_t>(modification_time) + kLongestStep < now) {
    value_ = state ^ 1;  // even, while times are odd
  } else {
    seen_ = std::max(now, seen_ + 1);
    value_ = seen_ << 1 | 1;
  }
}

}  // namespace tarn::nfs
