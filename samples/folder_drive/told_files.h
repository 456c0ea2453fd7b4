// What the system was told that a path leads to. It lets a program in to that file or folder, and the next event names no more than the
// path, which leads to another one if somebody has renamed folders since. A thread does one thing at a time, so what it was told counts:
// others may have heard of the new one already. Any thread may call.
//
//   told.Note(path, thread, id);                         // kNothing: no file is there
//   if (!told.MayBe(path, thread, id)) return -ESTALE;   // the system looks again
//   told.Forget(path);                                   // and all below it: the system itself has renamed that
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>

class ToldFiles {
 public:
  static constexpr int64_t kNothing = 0;

  void Note(const std::string& path, pid_t thread, int64_t id) {
    constexpr size_t kMost = 100'000;  // each counts only until the thread's next look
    const std::lock_guard lock(mutex_);
    if (told_.size() >= kMost) told_.clear();
    told_[{path + '/', thread}] = id;
  }
  // Also true where nothing was told.
  bool MayBe(const std::string& path, pid_t thread, int64_t id) const {
    const std::lock_guard lock(mutex_);
    const auto found = told_.find({path + '/', thread});
    return found == told_.end() || found->second == kNothing || found->second == id;
  }
  void Forget(const std::string& path) {
    constexpr char kAfterSlash = '/' + 1;
    const std::lock_guard lock(mutex_);
    told_.erase(told_.lower_bound({path + '/', 0}), told_.lower_bound({path + kAfterSlash, 0}));
  }

 private:
  mutable std::mutex mutex_;
  // By the paths with a slash at the end, which what lies below them follows.
  std::map<std::pair<std::string, pid_t>, int64_t> told_;
};
