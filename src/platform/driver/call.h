// One file call of a program, as the driver keeps it: who made it, and the place for its answer. The answer may come
// before the work has ended, when that takes too long or the volume goes; only the first one counts.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <utility>

namespace tarn::platform::driver {

struct Originator {
  uint32_t process = 0;
  uint32_t thread = 0;
};
Originator CurrentOriginator();

class Call {
 public:
  explicit Call(Originator its_originator) : originator(its_originator) {}
  virtual ~Call() = default;

  virtual void Abandon(int error) = 0;

  const Originator originator;
};

// What a step of the driver comes to: an error number, and a value when it is 0 (or kMoreData).
template <typename Value>
struct Outcome {
  Outcome() = default;
  explicit Outcome(int its_error) : error(its_error) {}

  int error = 0;
  Value value{};
};

// A call whose thread waits for the answer.
template <typename Result>
class BlockingCall : public Call {
 public:
  BlockingCall() : Call(CurrentOriginator()) {}

  bool Complete(Result* result) {
    std::lock_guard lock(mutex_);
    if (std::exchange(is_answered_, true)) return false;
    result_ = std::move(*result);
    answered_.notify_one();
    return true;
  }
  void Abandon(int error) override {
    Result result{};
    SetError(&result, error);
    Complete(&result);
  }

  Result Wait() {
    std::unique_lock lock(mutex_);
    answered_.wait(lock, [this] { return is_answered_; });
    return std::move(result_);
  }
  // Gives up after the time: the answer is then the error.
  Result WaitFor(std::chrono::milliseconds time, int error) {
    {
      std::unique_lock lock(mutex_);
      if (answered_.wait_for(lock, time, [this] { return is_answered_; })) return std::move(result_);
    }
    Abandon(error);
    return Wait();
  }

 private:
  static void SetError(int* result, int error) { *result = error; }
  template <typename Value>
  static void SetError(Outcome<Value>* result, int error) {
    result->error = error;
  }

  std::mutex mutex_;  // guards all below
  std::condition_variable answered_;
  bool is_answered_ = false;
  Result result_{};
};

}  // namespace tarn::platform::driver
