#include "vault/base/rw_lock.h"

namespace tarn::vault {

void VaultRwLock::lock_shared() {
  std::unique_lock lock(mutex_);
  if (owner_ == std::this_thread::get_id()) {
    ++holds_;
    return;
  }
  changed_.wait(lock, [this] { return owner_ == std::thread::id(); });
  ++readers_;
}

void VaultRwLock::unlock_shared() {
  if (std::unique_lock lock(mutex_); owner_ != std::this_thread::get_id()) {
    if (--readers_ == 0) changed_.notify_all();
    return;
  }
  unlock();
}

void VaultRwLock::lock() {
  std::unique_lock lock(mutex_);
  if (owner_ != std::this_thread::get_id()) {
    changed_.wait(lock, [this] { return owner_ == std::thread::id(); });
    owner_ = std::this_thread::get_id();
    changed_.wait(lock, [this] { return readers_ == 0; });
  }
  ++holds_;
}

void VaultRwLock::unlock() {
  std::unique_lock lock(mutex_);
  if (--holds_ > 0) return;
  owner_ = {};
  changed_.notify_all();
}

}  // namespace tarn::vault
