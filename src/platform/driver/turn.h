// The order of what is done to one file: some requests run alone, the others side by side, and nobody is overtaken. A
// task waits here without a thread, so that a queue at one file never takes a worker.
//
//   Turn::Hold alone = co_await file->turn.Alone();     // until the end of the scope
#pragma once

#include <coroutine>
#include <deque>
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

  bool Begin(std::coroutine_handle<> task, bool alone);  // false when the task has to wait
  void End();
  bool IsFree(bool alone) const { return alone ? running_ == 0 : !is_alone_; }

  std::mutex mutex_;  // guards all below
  int running_ = 0;
  bool is_alone_ = false;
  std::deque<Waiter> waiters_;
};

}  // namespace tarn::platform::driver
