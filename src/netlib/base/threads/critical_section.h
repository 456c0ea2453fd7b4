// The lock of an object that several threads use. Its owner may take it again, so that an operation under
// the lock can call another one that takes it. Hold it with std::lock_guard or std::unique_lock.
#pragma once

#include <mutex>

namespace tarn {

using CriticalSection = std::recursive_mutex;

}  // namespace tarn
