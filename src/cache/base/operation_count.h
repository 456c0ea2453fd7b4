// Counts who is inside something that ends only when everybody has left: the calls in an open cache, those on a file.
//
//   OperationCount::Pass pass(calls_);
//   if (!pass) return CacheError::kCacheNotOpen;      // the pass ends with the scope
//
//   calls_.Close();                                   // by another thread, which must not be inside itself
//
// It begins closed.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <utility>

namespace tarn {

class OperationCount {
 public:
  void Open();
  void Close();  // nobody gets in from here on; returns when nobody is inside

  class Pass {
   public:
    explicit Pass(OperationCount& count) : count_(count.Enter() ? &count : nullptr) {}
    Pass(Pass&& other) noexcept : count_(std::exchange(other.count_, nullptr)) {}
    Pass& operator=(Pass&&) = delete;
    ~Pass() {
      if (count_ != nullptr) count_->Leave();
    }
    explicit operator bool() const { return count_ != nullptr; }

   private:
    OperationCount* count_;
  };

 private:
  static constexpr uint32_t kClosed = 1u << 31;

  bool Enter();
  void Leave();

  std::atomic<uint32_t> inside_{kClosed};  // changes only under the mutex while it is closed
  std::mutex mutex_;
  std::condition_variable empty_;
};

}  // namespace tarn
