#include "vault/base/rw_lock.h"

namespace tarn::vault {

void VaultRwLock::lock_shared() {
  if (IsOwn()) {
    ++holds_;
    return;
  }
  for (;;) {
    ++readers_;
    if (owner_.load() == std::thread::id()) return;
    LeaveReaders();
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return owner_.load() == std::thread::id(); });
  }
}

void VaultRwLock::unlock_shared() {
  if (IsOwn())
    unlock();
  else
    LeaveReaders();
}

void VaultRwLock::LeaveReaders() {
  if (--readers_ != 0 || owner_.load() == std::thread::id()) return;
  std::lock_guard lock(mutex_);  // or the writer could miss it on its way to sleep
  changed_.notify_all();
}

void VaultRwLock::lock() {
  if (!IsOwn()) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return owner_.load() == std::thread::id(); });
    owner_ = std::this_thread::get_id();
    changed_.wait(lock, [this] { return readers_ == 0; });
    ++writes_;
  }
  ++holds_;
}

void VaultRwLock::unlock() {
  if (--holds_ > 0) return;
  std::lock_guard lock(mutex_);
  owner_ = std::thread::id();
  changed_.notify_all();
}

}  // namespace tarn::vault
