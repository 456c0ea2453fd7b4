// A task that waits for a time without a thread.
//
//   co_await Pause(std::chrono::milliseconds(10));
#pragma once

#include <chrono>
#include <coroutine>

namespace tarn::platform::driver {

class Pause {
 public:
  explicit Pause(std::chrono::milliseconds time) : time_(time) {}
  bool await_ready() const noexcept { return false; }
  bool await_suspend(std::coroutine_handle<> task);
  void await_resume() const noexcept {}

 private:
  const std::chrono::milliseconds time_;
};

}  // namespace tarn::platform::driver
