// Many pass without a lock of their own; who closes the gate waits until nobody is inside. For readers who are quick and
// wait for nobody meanwhile: they only share a counter with those of a few other threads.
//
//   ReaderGate::Pass pass(gate);
//   if (!pass) …                      // somebody has closed it: another way, or later
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

namespace tarn::vault {

class ReaderGate {
 public:
  void Close();  // by one at a time, who is not inside
  void Open() { is_closed_ = false; }

  class Pass {
   public:
    explicit Pass(ReaderGate& gate);
    ~Pass();
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;
    explicit operator bool() const { return is_inside_; }

   private:
    ReaderGate& gate_;
    std::atomic<uint32_t>& inside_;
    const bool is_inside_;
  };

 private:
  static constexpr size_t kCounters = 16, kCacheLine = 64;
  struct alignas(kCacheLine) Counter {
    std::atomic<uint32_t> inside = 0;
  };

  std::atomic<uint32_t>& OwnCounter();
  bool Enter(std::atomic<uint32_t>& inside);
  void Leave(std::atomic<uint32_t>& inside);

  std::atomic<bool> is_closed_ = false;
  std::array<Counter, kCounters> counters_;
};

}  // namespace tarn::vault
