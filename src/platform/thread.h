// A thread with a stack of a given size, which the standard one does not offer.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

namespace tarn::platform {

class Thread {
 public:
  // Null when the system refuses one: the last error says why. A size of 0 is the system's own.
  static std::unique_ptr<Thread> Start(size_t stack_size, std::function<void()> run);

  ~Thread();  // waits for the thread's end
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

 private:
  struct State;
  explicit Thread(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

}  // namespace tarn::platform
