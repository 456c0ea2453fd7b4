#include "platform/threads/thread.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <system_error>
#include <thread>

#include "platform/errors.h"

namespace tarn::platform {

static std::atomic<int> shortages{0};

ThreadShortage::ThreadShortage() {
  ++shortages;
}
ThreadShortage::~ThreadShortage() {
  --shortages;
}

static void SetRefusal(int error) {
  SetLastError(error == EAGAIN ? int{SystemError::kNoSystemResources} : ErrorFromErrno(error));
}

bool RunOnThreadOfItsOwn(std::function<void()> run) {
  try {
    if (shortages > 0) throw std::system_error(EAGAIN, std::generic_category());
    std::thread(std::move(run)).detach();
    return true;
  } catch (const std::system_error& refused) {
    SetRefusal(refused.code().value());
    return false;
  }
}

struct Thread::State {
  std::function<void()> run;
  pthread_t thread;

  static void* Run(void* state) {
    static_cast<State*>(state)->run();
    return nullptr;
  }
};

Thread::Thread(std::unique_ptr<State> state) : state_(std::move(state)) {}

std::unique_ptr<Thread> Thread::Start(size_t stack_size, std::function<void()> run) {
  auto state = std::make_unique<State>();
  state->run = std::move(run);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  constexpr size_t kPage = 4096;
  stack_size = (stack_size + kPage - 1) / kPage * kPage;
  if (stack_size > 0) pthread_attr_setstacksize(&attributes, std::max<size_t>(stack_size, PTHREAD_STACK_MIN));
  int error = shortages > 0 ? EAGAIN : pthread_create(&state->thread, &attributes, &State::Run, state.get());
  pthread_attr_destroy(&attributes);
  if (error == 0) return std::unique_ptr<Thread>(new Thread(std::move(state)));
  SetRefusal(error);
  return nullptr;
}

Thread::~Thread() {
  pthread_join(state_->thread, nullptr);
}

}  // namespace tarn::platform
