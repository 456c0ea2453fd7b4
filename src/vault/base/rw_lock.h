// A lock that many hold to read or one holds to write. Who waits to write goes first, so that readers who come
// and go all the time can't keep it out. The one who writes may take it again, in either way; who only reads must
// not ask to write. Works with std::shared_lock and std::unique_lock.
#pragma once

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

 private:
  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  std::thread::id owner_;  // who writes, or waits for the readers to leave
  uint32_t readers_ = 0;   // without the owner's own holds
  uint32_t holds_ = 0;     // the owner's, of both kinds
};

}  // namespace tarn::vault
