// Threads, where the system may refuse one: the last error then says why. Every thread of the library's starts here.
//
// Signals are the application's: it may wait for one with all its own threads blocking it, and one of ours that got it would
// end the process. So ours block all but those of faults; what an event's handler forks has the application's mask again.
#pragma once

#include <pthread.h>
#include <sys/types.h>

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

  ~Thread();      // waits for the thread's end; not in a forked child, which has no such thread
  void Detach();  // … unless nobody is to
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

 private:
  struct State;
  Thread() = default;

  pthread_t thread_{};
  pid_t process_ = 0;  // that it runs in
  bool is_joinable_ = false;
};

// While it lives, the system refuses every thread after so many.
class ThreadShortage {
 public:
  explicit ThreadShortage(int left = 0);
  ~ThreadShortage();
  ThreadShortage(const ThreadShortage&) = delete;
  ThreadShortage& operator=(const ThreadShortage&) = delete;
};

}  // namespace tarn::platform
