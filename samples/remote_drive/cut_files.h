// Files that programs have open and have just cut. What was in them is gone at once, however safe it was, and what they write next would
// only be safe after a second: who saves each second anew would lose all when the drive is killed. Any thread may call.
//
//   cut_files.Note(path, false);                               // ftruncate
//   if (cut_files.TakeWritten(path)) (void)files.Save(path);   // the next write has come
#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <string>

#include "../shared/now.h"

class CutFiles {
 public:
  // Who has opened it for that, as most do, closes it soon: then the cache saves it, unless others have it open, too.
  void Note(const std::string& path, bool is_by_opening) {
    const std::lock_guard lock(mutex_);
    cut_[path] = {is_by_opening, Now()};
  }
  bool TakeWritten(const std::string& path) {
    const std::lock_guard lock(mutex_);
    const auto cut = cut_.find(path);
    if (cut == cut_.end() || cut->second.is_by_opening) return false;
    cut_.erase(cut);
    return true;
  }
  bool TakeClosed(const std::string& path) {
    const std::lock_guard lock(mutex_);
    return cut_.erase(path) > 0;
  }
  // Whether nothing was written to one since. Then it comes through a mapping, and the system keeps it for half a minute.
  bool TakeMapped() {
    constexpr std::chrono::seconds kSoon{1};
    const std::lock_guard lock(mutex_);
    const auto before = Now() - kSoon;
    return std::erase_if(cut_, [&](const auto& cut) {
             return !cut.second.is_by_opening && cut.second.when < before;
           }) > 0;
  }

 private:
  struct Cut {
    bool is_by_opening = false;
    std::chrono::nanoseconds when{0};
  };
  std::mutex mutex_;
  std::map<std::string, Cut> cut_;
};
