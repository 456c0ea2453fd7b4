// Waits for a condition until a time of the platform's clock, which tests can move (ManualClock, in times.h). A test
// takes the clock before anybody waits.
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "platform/clock/times.h"

namespace tarn::platform {

constexpr uint64_t kNever = UINT64_MAX;

bool IsClockManual();  // whoever waits for a time then looks at the clock again and again

// The tick (GetTickCount64) that many milliseconds from now; kNever if there is none.
inline uint64_t TickAfter(uint64_t milliseconds) {
  const uint64_t now = GetTickCount64();
  return milliseconds < kNever - now ? now + milliseconds : kNever;
}

// Whether the condition holds. It is tested under the lock, which is free meanwhile.
template <typename Condition>
bool WaitUntilTick(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, uint64_t tick,
                   Condition condition) {
  constexpr uint64_t kLongest = 3'600'000, kWhileTested = 1;
  while (!condition()) {
    const uint64_t now = GetTickCount64();
    if (now >= tick) return false;
    const uint64_t pause = std::min(tick - now, IsClockManual() ? kWhileTested : kLongest);
    changed.wait_for(lock, std::chrono::milliseconds(pause));
  }
  return true;
}

}  // namespace tarn::platform
