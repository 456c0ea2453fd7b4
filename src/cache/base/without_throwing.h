// For work whose end others wait for: memory that runs out becomes an error, and what has to be set right afterwards is.
//
//   const int error = WithoutThrowing([&] { return Load(); });
//   SetState(error == 0 ? State::kOpen : State::kClosed);
#pragma once

#include "cache/base/errors.h"
#include "netlib/base/out_of_memory.h"

namespace tarn {

template <typename Work>
int WithoutThrowing(const Work& work) {
  return CatchOutOfMemory<CacheError::kOutOfMemory>(work);
}

}  // namespace tarn
