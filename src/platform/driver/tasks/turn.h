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
    bool await_suspend(std::coroutine_handle<> task) {
      task_ = task;
      return !turn_.Begin(*this);
    }
    Hold await_resume() { return Hold(&turn_); }

   private:
    friend class Turn;

    Turn& turn_;
    const bool alone_;
    std::coroutine_handle<> task_;
    Waiting* next_ = nullptr;  // in the queue, which takes no memory of its own
  };
  Waiting Alone() { return Waiting(*this, true); }
  Waiting Together() { return Waiting(*this, false); }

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
