// Tells everything that keeps a value for each thread when a thread ends, so that no entry outlives its thread.
// ThreadLocalMap is the only user; see there.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "platform/threads/thread_slots.h"

namespace tarn {

class ThreadEndListener {
 public:
  // Runs on the thread that ends.
  virtual void RemoveCurrentThreadEntry() = 0;

 protected:
  ~ThreadEndListener() = default;
};

class ThreadDataRegistry {
 public:
  // Null between TearDown and the next StartUp, which the library's detach and attach call. The object itself
  // stays: at the process's exit other threads may still be in it.
  static ThreadDataRegistry* Instance();
  static void StartUp();
  static void TearDown();

  void Register(ThreadEndListener* listener);
  void Unregister(ThreadEndListener* listener);  // waits for a thread that is just ending

  // False when the system had no slot for the registry: then nothing can be kept for a thread.
  bool IsUsable() const { return slot_ != platform::kNoSlot; }
  // From here on the calling thread's end is noticed.
  void WatchCurrentThread();

 private:
  static ThreadDataRegistry& Object();
  static void OnThreadEnd(void* registry);

  static std::atomic<bool> torn_down_;

  std::atomic<uint32_t> slot_{platform::FlsAlloc(&ThreadDataRegistry::OnThreadEnd)};
  std::mutex mutex_;  // guards listeners_; taken before any listener's own lock
  std::vector<ThreadEndListener*> listeners_;
};

}  // namespace tarn
