// Locks on ranges of bytes. They take no turn at their file: the application may let one wait.
#include <algorithm>

#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct LockRecord {
  enum : uint32_t {
    kOperation = 24,
    kKey = 28,
    kFailAtOnce = 32,
    kExclusive = 33,
    kLength = 64,
    kOffset = 80
  };
  enum : uint32_t { kLock = 1, kUnlock = 2, kUnlockAll = 3 };
};

Task<int> SendLock(OpenHandle& handle, uint32_t operation, LockRequest lock) {
  Request request(RequestType::kLock, handle.file->record, handle.record);
  request.Set(LockRecord::kOperation, operation);
  request.Set(LockRecord::kKey, lock.key);
  request.Set(LockRecord::kFailAtOnce, uint8_t{lock.fail_at_once});
  request.Set(LockRecord::kExclusive, uint8_t{lock.exclusive});
  request.SetPointer(LockRecord::kLength, &lock.range.length);
  request.SetPointer(LockRecord::kOffset, &lock.range.offset);
  co_return co_await handle.volume->channel->Send(request);
}

bool SameRange(const ByteRange& a, const ByteRange& b) {
  return a.offset == b.offset && a.length == b.length;
}

}  // namespace

Task<int> Lock(HandlePtr handle, LockRequest lock) {
  if (int error = CheckHandle(*handle)) co_return error;
  if (!handle->volume->media.Has(Feature::kLocks)) co_return SystemError::kNotSupported;
  if (int error = co_await SendLock(*handle, LockRecord::kLock, lock)) co_return error;
  std::lock_guard guard(handle->mutex);
  handle->locks.push_back(lock.range);
  co_return 0;
}

Task<int> Unlock(HandlePtr handle, ByteRange range, uint32_t key) {
  if (int error = CheckHandle(*handle)) co_return error;
  if (!handle->volume->media.Has(Feature::kLocks)) co_return SystemError::kNotSupported;
  LockRequest lock;
  lock.range = range;
  lock.key = key;
  if (int error = co_await SendLock(*handle, LockRecord::kUnlock, lock)) co_return error;
  std::lock_guard guard(handle->mutex);
  auto found =
      std::ranges::find_if(handle->locks, [&](const ByteRange& held) { return SameRange(held, range); });
  if (found != handle->locks.end()) handle->locks.erase(found);
  co_return 0;
}

Task<int> UnlockAll(HandlePtr handle) {
  std::vector<ByteRange> locks;
  {
    std::lock_guard guard(handle->mutex);
    locks.swap(handle->locks);
  }
  if (locks.empty()) co_return 0;
  LockRequest lock;
  if (handle->volume->media.HasMore(MoreFeature::kUnlockAll))
    co_return co_await SendLock(*handle, LockRecord::kUnlockAll, lock);
  for (const ByteRange& range : locks) {
    lock.range = range;
    co_await SendLock(*handle, LockRecord::kUnlock, lock);
  }
  co_return 0;
}

}  // namespace tarn::platform::driver
