// Which modification time the kernel is told of a file.
//
// At each new one it forgets the file's pages, also when its own writes made it. What write() has just put into a page may not be sent
// by then. Who reads the page anew gets the old bytes; and when he changes it through a mapping, he puts them back over the new ones.
// So of a file that programs change both ways the kernel hears a new time only once no write() has come for a moment, or after a while.
// The application, too, hears late of what is changed through mappings: up to half a minute.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <mutex>

#include "platform/driver/kernel/nodes.h"

namespace tarn::platform::driver {

// Any thread may call.
class ToldTimes {
 public:
  explicit ToldTimes(KernelNodes& nodes) : nodes_(nodes) {}

  // To be told for the file's own time. An answer with another one is not to be kept.
  timespec Choose(uint64_t node, const timespec& time);
  // To who changes the file's status: the kernel forgets nothing then. After a new size write() often goes on, and what the kernel
  // forgets while that makes the file longer would read as zeros: the next times are held back as after a write().
  void TellNext(uint64_t node, bool has_new_size);

  // A write is to be served. True when the kernel has heard no new time since the last write(): it has forgotten nothing.
  bool NoteWrite(uint64_t node, bool is_page);

 private:
  using Clock = std::chrono::steady_clock;
  struct File {
    uint64_t node = 0;
    Clock::time_point busy_until;       // unless another write() comes
    Clock::time_point busy_afterwards;  // … once the next time is told
    Clock::time_point late_after;       // when the kernel has to hear another time than `told`
    timespec told = {};
  };

  static bool HoldsBack(const File& file);
  File& At(uint64_t node) { return files_[node % files_.size()]; }

  KernelNodes& nodes_;
  std::mutex mutex_;            // guards files_
  std::array<File, 64> files_;  // that were changed through mappings
};

}  // namespace tarn::platform::driver
