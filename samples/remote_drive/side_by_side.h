// Calls work(0) to work(count - 1), up to 32 at a time: for what waits for the remote, or for the disk.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <thread>
#include <vector>

inline void RunSideBySide(size_t count, const std::function<void(size_t)>& work) {
  constexpr size_t kThreads = 32;
  std::atomic<size_t> next{0};
  const auto run = [&] {
    for (size_t at = next++; at < count; at = next++) work(at);
  };
  std::vector<std::jthread> others;
  for (size_t i = 1; i < std::min(kThreads, count); ++i) others.emplace_back(run);
  run();
}
