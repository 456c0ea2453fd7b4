// A clock that goes on while the machine sleeps: a laptop that has just woken up knows nothing of its network.
#pragma once

#include <chrono>
#include <ctime>

inline std::chrono::nanoseconds Now() {
  timespec now = {};
  clock_gettime(CLOCK_BOOTTIME, &now);
  return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}
