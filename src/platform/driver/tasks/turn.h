// The order of what is done to one file: some requests run alone, the others side by side, and nobody is overtaken. A
// task waits here without a thread, so that a queue at one file never takes a worker.
//
//   Turn::Hold alone = co_await file->turn.Alone();     // until the end of the scope
#pragma once

#include <atomic>
#include <coroutine>
#include <cstdint>
#include <mutex>
#include <utility>

#include "platform/driver/tasks/call.h"

namespace tarn::platform::driver {

class Turn {
 public:
  class Hold {
   public:
    Hold() = default;
    Hold(Turn* turn, Call* call) : turn_(turn), call_(call) {
      if (call_ != nullptr) outer_ = call_->turn.exchange(turn);
    }
    Hold(Hold&& other) noexcept { *this = std::move(other); }
    Hold& operator=(Hold&& other) noexcept {
      std::swap(turn_, other.turn_);
      std::swap(call_, other.call_);
      std::swap(outer_, other.outer_);
      return *this;
    }
    ~Hold() { Release(); }
    void Release() {
      if (turn_ != nullptr && call_ != nullptr) call_->turn = outer_;
      if (Turn* turn = std::exchange(turn_, nullptr)) turn->End();
    }

   private:
    Turn* turn_ = nullptr;
    Call* call_ = nullptr;
    const Turn* outer_ = nullptr;  // what the call had taken before
  };

  class Waiting {
   public:
    Waiting(Turn& turn, bool alone) : turn_(turn), alone_(alone) {}
    bool await_ready() { return false; }
    template <typename Promise>
    bool await_suspend(std::coroutine_handle<Promise> task) {
      task_ = task;
      call_ = task.promise().call;
      return !turn_.Begin(*this);
    }
    Hold await_resume() { return Hold(&turn_, call_); }

   private:
    friend class Turn;

    Turn& turn_;
    const bool alone_;
    Call* call_ = nullptr;
    std::coroutine_handle<> task_;
    Waiting* next_ = nullptr;  // in the queue, which takes no memory of its own
  };
  Waiting Alone() { return Waiting(*this, true); }
  Waiting Together() { return Waiting(*this, false); }

  bool IsTaken() const { return state_ != 0; }
  bool IsTakenAlone() const { return (state_ & kAlone) != 0; }

 private:
  // How many run; whether one runs alone; whether somebody waits, so that nobody may begin without the mutex.
  enum : uint32_t { kOne = 1, kAlone = 1u << 31, kWaited = 1u << 30, kRunning = kWaited - 1 };

  bool Begin(Waiting& waiting);  // false when its task has to wait
  bool BeginAtOnce(bool alone);
  bool TakeIfFree(bool alone);  // with the mutex, and kWaited set
  void End();

  std::atomic<uint32_t> state_{0};
  std::mutex mutex_;  // guards the queue
  Waiting* first_ = nullptr;
  Waiting** end_ = &first_;
};

}  // namespace tarn::platform::driver
