// Threads, where the system may refuse one: the last error then says why.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

namespace tarn::platform {

// Nobody waits for its end. False when there is none.
[[nodiscard]] bool RunOnThreadOfItsOwn(std::function<void()> run);

// With a stack of a given size.
class Thread {
 public:
  // Null when there is none. A size of 0 is the system's own.
  static std::unique_ptr<Thread> Start(size_t stack_size, std::function<void()> run);

  ~Thread();  // waits for the thread's end
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

 private:
  struct State;
  explicit Thread(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

// While it lives, the system refuses every further thread.
class ThreadShortage {
 public:
  ThreadShortage();
  ~ThreadShortage();
  ThreadShortage(const ThreadShortage&) = delete;
  ThreadShortage& operator=(const ThreadShortage&) = delete;
};

}  // namespace tarn::platform
