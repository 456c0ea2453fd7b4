// For work whose end others wait for: memory that runs out becomes an error, and what has to be set right afterwards is.
//
//   const int error = WithoutThrowing([&] { return Load(); });
//   SetState(error == 0 ? State::kOpen : State::kClosed);
#pragma once

#include <new>

#include "cache/base/errors.h"

namespace tarn {

template <typename Work>
int WithoutThrowing(const Work& work) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return CacheError::kOutOfMemory;
  }
}

}  // namespace tarn
