#include "tarnapi/notifications.h"

#include <deque>
#include <mutex>
#include <vector>

#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/base/out_of_memory.h"
#include "platform/errors.h"
#include "platform/threads/sleep.h"
#include "platform/threads/thread.h"
#include "tarnapi/control.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kNextTry = 10;  // milliseconds, when there was no memory

// Leaky, like all that other threads may still use while the process ends.
struct Queue {
  std::mutex mutex;  // guards all below
  std::deque<std::function<void()>> calls;
  bool is_running = false;  // the helper, which ends when there is nothing left
};

Queue& Deferred() {
  static auto* const queue = new Queue;
  return *queue;
}

void RunCalls() {
  Queue& queue = Deferred();
  std::unique_lock lock(queue.mutex);
  while (!queue.calls.empty()) {
    std::function<void()> call = std::move(queue.calls.front());
    queue.calls.pop_front();
    lock.unlock();
    while (CatchOutOfMemory([&] { return call(), 0; }) != 0) platform::Sleep(kNextTry);
    lock.lock();
  }
  queue.is_running = false;
}

bool SendOrDefer(uint32_t storage, uint32_t code, std::vector<uint8_t> record, bool synchronous) {
  if (synchronous) {
    uint32_t has_arrived = true;
    if (StorLibStorageDeviceIoControl(storage, code, record.data(), static_cast<uint32_t>(record.size()),
                                      &has_arrived, sizeof has_arrived)) {
      if (!has_arrived) platform::SetLastError(SystemError::kIoPending);
      return true;
    }
    if (platform::GetLastError() != SystemError::kAccessDenied) return false;
  }
  // What waits for nobody is told at once: a program may be about to write where the file ended before.
  const bool is_told =
      !synchronous && CatchOutOfMemory([&] {
                        const auto size = static_cast<uint32_t>(record.size());
                        return StorLibStorageDeviceIoControl(storage, code, record.data(), size)
                                   ? 0
                                   : platform::GetLastError();
                      }) == 0;
  if (is_told) {
    platform::SetLastError(SystemError::kIoPending);
    return true;
  }
  bool queued = TarnQueueDeferredCall([storage, code, record = std::move(record)]() mutable {
    (void)StorLibStorageDeviceIoControl(storage, code, record.data(), static_cast<uint32_t>(record.size()));
  });
  if (queued) platform::SetLastError(SystemError::kIoPending);
  return queued;
}

void AppendPath(std::vector<uint8_t>* record, std::u16string_view path) {
  size_t start = record->size();
  record->resize(start + sizeof(uint32_t) + path.size() * sizeof(char16_t));
  StoreLittle(record->data() + start, static_cast<uint32_t>(path.size() * sizeof(char16_t)));
  StoreText(record->data() + start + sizeof(uint32_t), path);
}

}  // namespace

bool TarnQueueDeferredCall(std::function<void()> call) {
  Queue& queue = Deferred();
  std::lock_guard lock(queue.mutex);
  if (!queue.is_running) {
    if (!platform::RunOnThreadOfItsOwn(RunCalls)) return false;
    queue.is_running = true;
  }
  queue.calls.push_back(std::move(call));
  return true;
}

bool TarnStorageNameIoctl(uint32_t storage, uint32_t action, std::u16string_view path, bool synchronous) {
  std::vector<uint8_t> record(sizeof action);
  StoreLittle(record.data(), action);
  AppendPath(&record, path);
  return SendOrDefer(storage, TarnControl::kNotifyPath, std::move(record), synchronous);
}

bool TarnNotifyFileRange(uint32_t storage, uint64_t first, uint64_t second, std::u16string_view path,
                         bool synchronous) {
  std::vector<uint8_t> record(sizeof first + sizeof second);
  StoreLittle(record.data(), first);
  StoreLittle(record.data() + sizeof first, second);
  AppendPath(&record, path);
  return SendOrDefer(storage, TarnControl::kNotifyFileRange, std::move(record), synchronous);
}

bool TarnSignalStorage(uint32_t storage) {
  return SendOrDefer(storage, TarnControl::kSignal, {}, true);
}

}  // namespace tarn
