// Calls work(0) to work(count - 1), up to 32 at a time: for what waits for the remote, or for the disk. When one finds no
// memory the others are done all the same, and this throws std::bad_alloc.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <new>
#include <thread>
#include <vector>

#include "try_now.h"

inline void RunSideBySide(size_t count, const std::function<void(size_t)>& work) {
  constexpr size_t kThreads = 32;
  std::atomic<size_t> next{0};
  std::atomic<bool> is_done{true};
  const auto run = [&] {
    for (size_t at = next++; at < count; at = next++)
      if (!TryNow([&] { work(at); })) is_done = false;
  };
  {
    std::vector<std::jthread> others;
    (void)TryNow([&] {  // a few will do
      for (size_t i = 1; i < std::min(kThreads, count); ++i) others.emplace_back(run);
    });
    run();
  }
  if (!is_done) throw std::bad_alloc();
}
