#include "platform/threads/thread.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <optional>
#include <utility>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

std::atomic<int> threads_left{INT_MAX};

bool IsRefused() {
  return threads_left != INT_MAX && threads_left-- <= 0;
}

thread_local std::optional<sigset_t> application_signals;  // on threads of ours

// While a thread is made, which then has the same mask.
class BlockedSignals {
 public:
  BlockedSignals() {
    static const int is_registered = pthread_atfork(nullptr, nullptr, [] {
      if (application_signals) sigprocmask(SIG_SETMASK, &*application_signals, nullptr);
    });
    static_cast<void>(is_registered);
    sigset_t all;
    sigfillset(&all);
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT}) sigdelset(&all, fault);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  BlockedSignals(const BlockedSignals&) = delete;
  BlockedSignals& operator=(const BlockedSignals&) = delete;

  sigset_t OfApplication() const { return application_signals.value_or(before_); }

 private:
  sigset_t before_;
};

void SetRefusal(int error) {
  SetLastError(error == EAGAIN ? int{SystemError::kNoSystemResources} : ErrorFromErrno(error));
}

}  // namespace

ThreadShortage::ThreadShortage(int left) {
  threads_left = left;
}
ThreadShortage::~ThreadShortage() {
  threads_left = INT_MAX;
}

bool RunOnThreadOfItsOwn(std::function<void()> run) {
  std::unique_ptr<Thread> thread = Thread::Start(0, std::move(run));
  if (thread != nullptr) thread->Detach();
  return thread != nullptr;
}

struct Thread::State {
  std::function<void()> run;
  sigset_t application_signals;

  static void* Run(void* state) {
    const std::unique_ptr<State> own(static_cast<State*>(state));
    platform::application_signals = own->application_signals;
    own->run();
    return nullptr;
  }
};

std::unique_ptr<Thread> Thread::Start(size_t stack_size, std::function<void()> run) {
  const BlockedSignals signals;
  auto state = std::make_unique<State>(std::move(run), signals.OfApplication());
  auto thread = std::unique_ptr<Thread>(new Thread);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  constexpr size_t kPage = 4096;
  stack_size = (stack_size + kPage - 1) / kPage * kPage;
  if (stack_size > 0) pthread_attr_setstacksize(&attributes, std::max<size_t>(stack_size, PTHREAD_STACK_MIN));
  const int error =
      IsRefused() ? EAGAIN : pthread_create(&thread->thread_, &attributes, &State::Run, state.get());
  pthread_attr_destroy(&attributes);
  thread->is_joinable_ = error == 0;
  thread->process_ = getpid();
  if (error != 0) {
    SetRefusal(error);
    return nullptr;
  }
  static_cast<void>(state.release());  // the thread's from here on
  return thread;
}

void Thread::Detach() {
  if (std::exchange(is_joinable_, false)) pthread_detach(thread_);
}

Thread::~Thread() {
  if (is_joinable_ && process_ == getpid()) pthread_join(thread_, nullptr);
}

}  // namespace tarn::platform
