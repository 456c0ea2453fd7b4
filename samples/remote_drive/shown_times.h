// What the drive notes with a file moves its last change (st_ctime) on, although nobody has changed the file: git stops a rebase then, and
// tar says that it has changed. So programs are shown the time before. Any thread may call.
//
//   const ShownTimes::Note note(times, descriptor);  // as long as it is written
//
//   times.Show(&status);                             // before a program gets it
#pragma once

#include <sys/stat.h>

#include <array>
#include <cstddef>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "try_now.h"

class ShownTimes {
 public:
  class Note {
   public:
    Note(ShownTimes& times, int file)
        : times_(times), file_(file), is_known_(fstat(file, &before_) == 0), turn_(times.TurnOf(before_)) {
      (void)fstat(file, &before_);  // another note may have been written until now
    }
    ~Note() {
      struct stat after;
      if (is_known_ && fstat(file_, &after) == 0) (void)TryNow([&] { times_.Keep(before_, after); });
    }
    Note(const Note&) = delete;
    Note& operator=(const Note&) = delete;

   private:
    ShownTimes& times_;
    const int file_;
    struct stat before_ = {};
    const bool is_known_;
    const std::lock_guard<std::mutex> turn_;
  };

  void Show(struct stat* status) {
    const std::lock_guard lock(mutex_);
    for (const Times* times : {&times_, &older_times_})
      if (const auto known = times->find(status->st_ino);
          known != times->end() && IsSame(known->second.noted, status->st_ctim)) {
        status->st_ctim = known->second.shown;
        return;
      }
  }

 private:
  struct Time {
    timespec noted, shown;
  };
  using Times = std::unordered_map<ino_t, Time>;

  static bool IsSame(const timespec& a, const timespec& b) {
    return a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
  }
  std::mutex& TurnOf(const struct stat& file) { return turns_[file.st_ino % turns_.size()]; }
  void Keep(struct stat before, const struct stat& after) {
    constexpr size_t kMost = 250'000;
    Show(&before);
    const std::lock_guard lock(mutex_);
    if (times_.size() >= kMost) older_times_ = std::exchange(times_, {});
    times_[after.st_ino] = {after.st_ctim, before.st_ctim};
  }

  std::array<std::mutex, 64> turns_;  // one note at a time for each file; taken before the other
  std::mutex mutex_;                  // guards all below
  Times times_, older_times_;         // by the files' numbers
};
