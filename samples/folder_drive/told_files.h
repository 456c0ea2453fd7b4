// What the system was told that a path leads to. It lets a program in to that file or folder, and the next event names no more than the
// path, which leads to another one if somebody has renamed folders since. A thread does one thing at a time, so what it was told counts:
// others may have heard of the new one already. But it may get a folder that it knew otherwise from others, or by its number be another
// program's next: so what it hasn't used for a while doesn't count. Any thread may call.
//
//   told.Note(path, thread, id);                         // kNothing: no file is there
//   if (!told.MayBe(path, thread, id)) return -ESTALE;   // the system looks again
//   told.Forget(path);                                   // and all below it: the system itself has renamed or deleted that
#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "../shared/now.h"

class ToldFiles {
 public:
  static constexpr int64_t kNothing = 0;

  void Note(const std::string& path, pid_t thread, int64_t id) {
    constexpr size_t kMost = 100'000;
    const std::lock_guard lock(mutex_);
    if (told_.size() >= kMost) told_.clear();
    told_[{path + '/', thread}] = {id, Now()};
  }
  // Also true where nothing was told.
  bool MayBe(const std::string& path, pid_t thread, int64_t id) {
    constexpr std::chrono::seconds kLongest{1};
    const std::lock_guard lock(mutex_);
    const auto found = told_.find({path + '/', thread});
    if (found == told_.end() || found->second.id == kNothing) return true;
    const auto now = Now();
    if (found->second.id == id) found->second.used = now;
    return found->second.id == id || found->second.used + kLongest < now;
  }
  void Forget(const std::string& path) {
    constexpr char kAfterSlash = '/' + 1;
    const std::lock_guard lock(mutex_);
    told_.erase(told_.lower_bound({path + '/', 0}), told_.lower_bound({path + kAfterSlash, 0}));
  }

 private:
  struct Told {
    int64_t id = kNothing;
    std::chrono::nanoseconds used{};  // when last
  };
  std::mutex mutex_;
  // By the paths with a slash at the end, which what lies below them follows.
  std::map<std::pair<std::string, pid_t>, Told> told_;
};
