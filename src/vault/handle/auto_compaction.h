// Has an open container give back by itself what was deleted in it: once nobody has worked in it for some time, on a
// thread of its own, or, without such a delay, as soon as the last one who works in it has finished, before his call
// returns.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/threads/thread.h"
#include "vault/handle/handle.h"

namespace tarn::vault {

struct CompactionThreadHooks {
  std::function<int()> begin = {};  // an error ends the thread
  std::function<void()> pass = {};  // after each attempt
};

class AutoCompaction {
 public:
  explicit AutoCompaction(VaultHandle& handle);
  ~AutoCompaction() { StopThread(); }

  // Both are the owner's alone. The thread runs only where there is a delay.
  void StartThread();
  void StopThread();

  // Nobody works in the container at the moment.
  void WhenIdle();
  // Whether it is worth it is to be seen anew.
  void Reconsider() { is_wanted_ = false; }

  // Waits until it rests, and keeps it so: for who wants the container to himself.
  class Hold {
   public:
    explicit Hold(AutoCompaction& compaction);
    ~Hold() { --compaction_.holds_; }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    AutoCompaction& compaction_;
  };

 private:
  using Clock = std::chrono::steady_clock;

  void Run(std::chrono::milliseconds delay);
  bool WaitForRest(std::chrono::milliseconds delay);
  [[nodiscard]] int Compact(bool yields);
  [[nodiscard]] int CompactNow(bool yields);
  void Wake(uint32_t free);
  bool IsCompacting() const { return compactor_ != std::thread::id(); }

  VaultHandle& handle_;
  std::atomic<bool> is_wanted_ = false;
  std::atomic<uint32_t> useless_free_ = 0;    // pages that could not be given back
  std::atomic<Clock::duration> last_work_{};  // when somebody began to work
  std::unique_ptr<platform::Thread>
      thread_;  // the machine may have none left: then it is compacted another time

  std::mutex lock_;  // guards the ends of rest and work
  std::condition_variable woken_;
  std::condition_variable rests_;
  std::atomic<std::thread::id> compactor_{};  // the thread that compacts at the moment
  std::atomic<bool> stops_ = false;
  std::atomic<uint32_t> holds_ = 0;
};

// The percentage of free pages from which on the container is worth compacting; 0 = never. `may_compact` can object.
// This and the delay do nothing for a container that can't be shorter.
[[nodiscard]] int VaultSetCompactThreshold(VaultHandle& handle, uint32_t percent,
                                           std::function<bool()> may_compact = {});
[[nodiscard]] int VaultSetCompactDelay(VaultHandle& handle, uint32_t milliseconds);  // 0 = at once
[[nodiscard]] int VaultSetCompaction(VaultHandle& handle, uint32_t percent, uint32_t milliseconds,
                                     std::function<bool()> may_compact = {});

}  // namespace tarn::vault
