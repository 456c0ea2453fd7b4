#include "ctlclass/tarn/owner_thread.h"

#include <chrono>
#include <future>

#include "platform/errors.h"
#include "platform/threads/thread.h"
#include "platform/threads/thread_slots.h"

namespace tarn {

void OwnerThread::Set(bool on) {
  id_ = on ? platform::GetCurrentThreadId() : 0;
  pool_ = nullptr;
}

int OwnerThread::Run(FunctionRef<int()> operation) {
  if (!IsOn()) return operation();
  constexpr size_t kStackSize = 0x100000;
  constexpr auto kBetweenDispatches = std::chrono::milliseconds(50);
  std::packaged_task<int()> task([&] { return operation(); });  // memory that runs out is the caller's news
  std::future<int> ended = task.get_future();
  auto thread = platform::Thread::Start(kStackSize, [&] { task(); });
  if (thread == nullptr) return platform::GetLastError();
  while (ended.wait_for(kBetweenDispatches) != std::future_status::ready) Dispatch();
  return ended.get();
}

bool OwnerThread::Dispatch() {
  constexpr uint32_t kMilliseconds = 100;
  if (platform::GetCurrentThreadId() != id_) return false;
  // Taken out meanwhile: a pool that ends here is gone at once, and the next one may be in its place before we return.
  UrqWorkerPool* pool = pool_.exchange(nullptr);
  if (pool == nullptr) return false;
  if (UrqLibDispatchRequests(*pool, kMilliseconds, 0)) pool_ = pool;
  return true;
}

}  // namespace tarn
