// The order of what is done to one file: some requests run alone, the others side by side, and nobody is overtaken. A
// task waits here without a thread, so that a queue at one file never takes a worker.
//
//   Turn::Hold alone = co_await file->turn.Alone();     // until the end of the scope
#pragma once

#include <atomic>
#include <coroutine>
#include <cstdint>
#include <list>
#include <mutex>
#include <utility>

namespace tarn::platform::driver {

class Turn {
 public:
  class Hold {
   public:
    Hold() = default;
    explicit Hold(Turn* turn) : turn_(turn) {}
    Hold(Hold&& other) noexcept : turn_(std::exchange(other.turn_, nullptr)) {}
    Hold& operator=(Hold&& other) noexcept {
      std::swap(turn_, other.turn_);
      return *this;
    }
    ~Hold() { Release(); }
    void Release() {
      if (Turn* turn = std::exchange(turn_, nullptr)) turn->End();
    }

   private:
    Turn* turn_ = nullptr;
  };

  class Waiting {
   public:
    Waiting(Turn& turn, bool alone) : turn_(turn), alone_(alone) {}
    bool await_ready() { return false; }
    bool await_suspend(std::coroutine_handle<> task) { return !turn_.Begin(task, alone_); }
    Hold await_resume() { return Hold(&turn_); }

   private:
    Turn& turn_;
    const bool alone_;
  };
  Waiting Alone() { return Waiting(*this, true); }
  Waiting Together() { return Waiting(*this, false); }

 private:
  struct Waiter {
    std::coroutine_handle<> task;
    bool alone;
  };

  // How many run; whether one runs alone; whether somebody waits, so that nobody may begin without the mutex.
  enum : uint32_t { kOne = 1, kAlone = 1u << 31, kWaited = 1u << 30, kRunning = kWaited - 1 };

  bool Begin(std::coroutine_handle<> task, bool alone);  // false when the task has to wait
  bool BeginAtOnce(bool alone);
  bool TakeIfFree(bool alone);  // with the mutex, and kWaited set
  void End();

  std::atomic<uint32_t> state_{0};
  std::mutex mutex_;           // guards waiters_
  std::list<Waiter> waiters_;  // seldom any: it has no memory until then
};

}  // namespace tarn::platform::driver
