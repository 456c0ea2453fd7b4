// A lock that many hold to read or one holds to write. Who waits to write goes first, so that readers who come
// and go all the time can't keep it out. The one who writes may take it again, in either way; who only reads must
// not ask to write. Works with std::shared_lock and std::unique_lock.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace tarn::vault {

class VaultRwLock {
 public:
  void lock_shared();
  void unlock_shared();
  void lock();
  void unlock();

  // How often somebody has held it to write: for who holds it and wants to know whether anything has changed since.
  uint64_t Writes() const { return writes_; }

 private:
  bool IsOwn() const { return owner_.load(std::memory_order_relaxed) == std::this_thread::get_id(); }
  void LeaveReaders();

  // Readers come and go without the mutex while nobody wants to write. Each side says what it does before it looks at the
  // other's, so one of them notices.
  std::atomic<uint32_t> readers_ = 0;        // without the owner's own holds
  std::atomic<std::thread::id> owner_ = {};  // who writes, or waits for the readers to leave
  uint32_t holds_ = 0;                       // the owner's, of both kinds
  uint64_t writes_ = 0;

  std::mutex mutex_;  // guards changes of the owner
  std::condition_variable changed_;
};

}  // namespace tarn::vault
