#include "ctlclass/tarn/owner_thread.h"

#include <chrono>
#include <future>

#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "platform/thread.h"
#include "platform/thread_slots.h"

namespace tarn {

void OwnerThread::Set(bool on) {
  id_ = on ? platform::GetCurrentThreadId() : 0;
}

int OwnerThread::Run(FunctionRef<int()> operation) {
  if (!IsOn()) return operation();
  constexpr size_t kStackSize = 0x100000;
  constexpr auto kBetweenDispatches = std::chrono::milliseconds(50);
  std::promise<int> result;
  std::future<int> ended = result.get_future();
  auto thread = platform::Thread::Start(kStackSize, [&] { result.set_value(operation()); });
  if (thread == nullptr) return platform::GetLastError();
  while (ended.wait_for(kBetweenDispatches) != std::future_status::ready) Dispatch();
  return ended.get();
}

void OwnerThread::Dispatch() {
  constexpr uint32_t kMilliseconds = 100;
  UrqWorkerPool* pool = pool_;
  if (pool == nullptr || UrqLibDispatchRequests(*pool, kMilliseconds, 0)) return;
  // Another thread's call, or one inside a request, says nothing about the pool.
  if (platform::GetLastError() != DriverError::kNotOwnerThread) pool_ = nullptr;
}

}  // namespace tarn
