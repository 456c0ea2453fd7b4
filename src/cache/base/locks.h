// The locks of an open cache. Each has its place in one order, in which they are taken:
//
//   dictionary   a CacheRwLock: ids and their files; memory work only, longer walks copy the pointers first
//   file         open count, id, context, and the state: closed, opening, open, closing, deleting
//   writer       changed ranges, size, the writer's task; held for one local write, resize, or copy of a piece
//   reader       requests, chunks, the reader's tasks
//   blocks       a CacheRwLock: the block map and the zeroized range
//   block        one block's masks and stream
//   last         the task pool, statistics, status, list of unsaved blocks: each guards itself
//
// A thread never holds two of the same place, so a CacheRwLock is neither taken again nor upgraded: who is going to change
// the map or the range takes it to write from the start. None is held while waiting for a task, another file's state or the
// backend, nor during any event. Debug builds stop the program where this is broken.
//
//   CacheMutex mutex_{LockPlace::kFile};                        // guards …
//
//   CacheLock lock(mutex_);                                     // held until the scope ends
//   lock.Wait(state_changed_, [this] { return state_ != State::kClosing; });
//
//   CacheReadLock hold(blocks_);
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <shared_mutex>

#include "cache/base/log.h"
#include "platform/clock/timed_wait.h"
#include "vault/base/rw_lock.h"

namespace tarn {

enum class LockPlace : uint8_t { kDictionary, kFile, kWriter, kReader, kBlocks, kBlock, kLast };

int HeldCacheLocks();  // by the calling thread

// What every lock of a cache does with its place. Log lines of the thread go out when it gives back its last lock.
class HeldPlace {
 public:
  explicit HeldPlace(LockPlace place);
  ~HeldPlace();
  HeldPlace(const HeldPlace&) = delete;
  HeldPlace& operator=(const HeldPlace&) = delete;

 protected:
  // Before a wait: lines can't be left until it ends. False when there were none.
  static bool DeliverLog(std::unique_lock<std::mutex>& lock);
};

class CacheMutex {
 public:
  explicit CacheMutex(LockPlace place) : place_(place) {}

 private:
  friend class CacheLock;
  std::mutex mutex_;
  const LockPlace place_;
};

class CacheLock : private HeldPlace {
 public:
  explicit CacheLock(CacheMutex& mutex) : HeldPlace(mutex.place_), lock_(mutex.mutex_) {}

  // The lock is free meanwhile; it has to be the thread's only one. WaitUntil is false when the platform's clock came to
  // the tick before the condition held.
  template <typename Condition>
  void Wait(std::condition_variable& changed, Condition condition) {
    while (!condition())
      if (!DeliverLog(lock_)) changed.wait(lock_);
  }
  template <typename Condition>
  bool WaitUntil(std::condition_variable& changed, uint64_t tick, Condition condition) {
    DeliverLog(lock_);
    return platform::WaitUntilTick(changed, lock_, tick, condition);
  }

 private:
  std::unique_lock<std::mutex> lock_;
};

// Many read, or one writes; who waits to write goes first.
class CacheRwLock {
 public:
  explicit CacheRwLock(LockPlace place) : place_(place) {}

 private:
  friend class CacheReadLock;
  friend class CacheWriteLock;
  vault::VaultRwLock lock_;
  const LockPlace place_;
};

class CacheReadLock : private HeldPlace {
 public:
  explicit CacheReadLock(CacheRwLock& lock) : HeldPlace(lock.place_), lock_(lock.lock_) {}

 private:
  std::shared_lock<vault::VaultRwLock> lock_;
};

class CacheWriteLock : private HeldPlace {
 public:
  explicit CacheWriteLock(CacheRwLock& lock) : HeldPlace(lock.place_), lock_(lock.lock_) {}

 private:
  std::unique_lock<vault::VaultRwLock> lock_;
};

}  // namespace tarn
