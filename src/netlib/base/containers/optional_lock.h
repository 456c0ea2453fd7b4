// Whether a container brings a lock of its own, or is guarded by its owner or used by one thread.
#pragma once

#include <mutex>

#include "netlib/base/threads/critical_section.h"

namespace tarn {

enum class Locking { kNone, kOwn };

class OptionalLock {
 public:
  explicit OptionalLock(Locking locking) : locking_(locking) {}

  // What keeps other threads out until it is destroyed; without a lock it does nothing.
  using Hold = std::unique_lock<CriticalSection>;
  [[nodiscard]] Hold Take() const {
    return locking_ == Locking::kOwn ? Hold(section_) : Hold(section_, std::defer_lock);
  }

 private:
  const Locking locking_;
  mutable CriticalSection section_;
};

}  // namespace tarn
