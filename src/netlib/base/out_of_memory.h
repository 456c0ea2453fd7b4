// For functions that return error codes and work on standard containers: what the work returns, or `kError` when
// memory runs out in it.
#pragma once

#include <new>

#include "netlib/base/errors.h"

namespace tarn {

template <int kError = Error::kOutOfMemory, class Work>
[[nodiscard]] int CatchOutOfMemory(Work&& work) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return kError;
  }
}

}  // namespace tarn
