// Signals are the application's, whatever threads the library has.
#include <doctest/doctest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <semaphore>

#include "platform/threads/thread.h"

using tarn::platform::Thread;

TEST_CASE("a signal that the application waits for doesn't end it by way of a thread of ours") {
  std::binary_semaphore is_over(0);
  const auto thread = Thread::Start(0, [&] { is_over.acquire(); });
  sigset_t signals, before;
  sigemptyset(&signals);
  sigaddset(&signals, SIGUSR1);
  pthread_sigmask(SIG_BLOCK, &signals, &before);
  kill(getpid(), SIGUSR1);
  const timespec most = {10, 0};
  CHECK(sigtimedwait(&signals, nullptr, &most) == SIGUSR1);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  is_over.release();
}

TEST_CASE("what is forked on a thread of ours can be stopped as usual") {
  int status = 0;
  Thread::Start(0, [&] {
    const pid_t child = fork();
    if (child == 0) {
      sigset_t blocked;
      sigprocmask(SIG_SETMASK, nullptr, &blocked);
      _exit(sigismember(&blocked, SIGTERM) ? 1 : 0);
    }
    waitpid(child, &status, 0);
  }).reset();
  CHECK(status == 0);
}
