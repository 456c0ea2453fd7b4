// For work whose end others wait for: memory that runs out becomes an error, and what has to be set right afterwards is.
//
//   const int error = WithoutThrowing([&] { return store.Read(number, bytes); });
//   page.busy = false;
#pragma once

#include <exception>

#include "netlib/base/out_of_memory.h"
#include "vault/errors.h"

namespace tarn::vault {

template <typename Work>
int WithoutThrowing(const Work& work) {
  return CatchOutOfMemory<VaultError::kOutOfMemory>(work);
}

// As a member it tells a destructor whether an exception ends the scope.
class EndedByException {
 public:
  explicit operator bool() const { return std::uncaught_exceptions() > before_; }

 private:
  const int before_ = std::uncaught_exceptions();
};

}  // namespace tarn::vault
