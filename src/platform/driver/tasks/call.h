// One file call of a program, as the driver keeps it: who made it, and the place for its answer. The answer may come
// before the work has ended, when that takes too long or the volume goes; only the first one counts.
#pragma once

#include <semaphore.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <utility>

namespace tarn::platform::driver {

struct Originator {
  uint32_t process = 0;  // 0: not asked for yet. The kernel names the thread alone
  uint32_t thread = 0;
};
Originator CurrentOriginator();
Originator WithProcess(Originator originator);

class Turn;

class Call {
 public:
  explicit Call(Originator its_originator) : originator(its_originator) {}
  virtual ~Call() = default;

  virtual void Abandon(int error) = 0;

  Originator originator;  // nobody for pages that the system writes back
  std::atomic<const Turn*> turn{nullptr};  // the last one that was taken for it, while it is
};

// What a step of the driver comes to: an error number, and a value when it is 0 (or kMoreData).
template <typename Value>
struct Outcome {
  Outcome() = default;
  explicit Outcome(int its_error) : error(its_error) {}

  int error = 0;
  Value value{};
};

// A call whose thread waits for the answer. The semaphore costs one wake-up; a condition variable's mutex can cost two.
template <typename Result>
class BlockingCall : public Call {
 public:
  BlockingCall() : Call(CurrentOriginator()) { sem_init(&answered_, 0, 0); }
  ~BlockingCall() override { sem_destroy(&answered_); }

  bool Complete(Result* result) {
    if (is_taken_.exchange(true)) return false;
    result_ = std::move(*result);
    is_there_ = true;
    sem_post(&answered_);
    return true;
  }
  void Abandon(int error) override {
    Result result{};
    SetError(&result, error);
    Complete(&result);
  }

  Result Wait() {
    while (sem_wait(&answered_) != 0) continue;  // a signal came
    return std::move(result_);
  }
  // Gives up after the time: the answer is then the error.
  Result WaitFor(std::chrono::milliseconds time, int error) {
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    auto nanoseconds = end.tv_nsec + std::chrono::nanoseconds(time % std::chrono::seconds(1)).count();
    constexpr int64_t kSecond = 1'000'000'000;
    end.tv_sec += time / std::chrono::seconds(1) + nanoseconds / kSecond;
    end.tv_nsec = nanoseconds % kSecond;
    int waited;
    do waited = sem_clockwait(&answered_, CLOCK_MONOTONIC, &end);
    while (waited != 0 && errno == EINTR);
    if (waited == 0 && is_there_) return std::move(result_);
    Abandon(error);
    return Wait();
  }

 private:
  static void SetError(int* result, int error) { *result = error; }
  template <typename Value>
  static void SetError(Outcome<Value>* result, int error) {
    result->error = error;
  }

  sem_t answered_;
  std::atomic<bool> is_taken_{false};  // by who may write the result
  std::atomic<bool> is_there_{
      false};  // says the same as the semaphore, to tools that don't know all its functions
  Result result_{};
};

}  // namespace tarn::platform::driver
