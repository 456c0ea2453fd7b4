// Who has a file open while others put another one in its place goes on with that, but doesn't know it: what he writes belongs to the
// one that he has opened. Any thread may call.
//
//   versions.Open(handle, here.st_ino, began);  …  versions.Close(handle);
//
//   versions.Know(path, there.st_ino);                   // the remote's file, while somebody here has it open
//   versions.Replace(path, there.st_ino, here.st_ino);   // what others have saved comes here
//   if (versions.IsOlder(handle, here.st_ino)) …         // only the first time: then theirs is to be kept
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "../shared/now.h"

class OpenVersions {
 public:
  void Open(int64_t handle, ino_t here, std::chrono::nanoseconds began) {
    const std::lock_guard lock(mutex_);
    opened_[handle] = {here, count_, began};
  }
  // When it was opened: that may have waited for long.
  std::chrono::nanoseconds Began(int64_t handle) {
    const std::lock_guard lock(mutex_);
    const auto opened = opened_.find(handle);
    return opened != opened_.end() ? opened->second.began : Now();
  }
  bool IsOpen(ino_t here) {  // by a program
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(opened_, [&](const auto& opened) { return opened.second.here == here; });
  }
  std::chrono::nanoseconds LastOpen(ino_t here) {
    if (IsOpen(here)) return Now();
    const std::lock_guard lock(mutex_);
    const auto closed = closed_.find(here);
    return closed != closed_.end() ? closed->second : std::chrono::nanoseconds(0);
  }
  // By a program that knows from then on what others have saved, but for those that came after it had counted.
  uint64_t Count() {
    const std::lock_guard lock(mutex_);
    return count_;
  }
  void Read(int64_t handle, uint64_t count) {
    const std::lock_guard lock(mutex_);
    if (const auto opened = opened_.find(handle); opened != opened_.end()) opened->second.count = count;
  }
  void Close(int64_t handle) {
    constexpr size_t kMost = 10'000;
    const std::lock_guard lock(mutex_);
    const auto closed = opened_.extract(handle);
    if (closed.empty()) return;
    if (closed_.size() >= kMost) closed_.clear();
    closed_[closed.mapped().here] = Now();
    if (!opened_.empty()) return;
    known_.clear();
    replaced_.clear();
  }

  void Know(const std::string& path, ino_t there) {
    constexpr size_t kMost = 100'000;
    const std::lock_guard lock(mutex_);
    if (known_.size() >= kMost) known_.clear();  // where a program always has one open; Replace does without
    known_[path] = there;
  }
  // Who only adds to a file, or changes it, leaves its number as it is: as on an ordinary disk, all see that, and go on with it. To ask
  // for that at each opening would take too long: where it isn't known yet, theirs is kept as well.
  void Replace(const std::string& path, ino_t there, ino_t here) {
    const std::lock_guard lock(mutex_);
    if (std::exchange(known_[path], there) != there) replaced_[here] = ++count_;
  }

  bool IsOlder(int64_t handle, ino_t here) {
    const std::lock_guard lock(mutex_);
    const auto replaced = replaced_.find(here);
    const auto opened = opened_.find(handle);
    if (replaced == replaced_.end() || opened == opened_.end()) return false;
    return std::exchange(opened->second.count, count_) < replaced->second;
  }

 private:
  std::mutex mutex_;  // guards all below
  uint64_t count_ = 0;
  struct Opened {
    ino_t here;
    uint64_t count;  // of files that had been replaced then
    std::chrono::nanoseconds began;
  };
  std::map<int64_t, Opened> opened_;                  // by handles
  std::map<ino_t, std::chrono::nanoseconds> closed_;  // when last
  std::map<std::string, ino_t> known_;
  std::map<ino_t, uint64_t> replaced_;
};
