// The members base, base + step, base + 2 * step … up to a highest one that have no small factor.
#pragma once

#include "netlib/base/containers/bit_vector.h"
#include "netlib/pubkey/bignum/big_integer.h"

namespace tarn::pubkey {

class PrimeSearchSieve {
 public:
  // Base odd and not negative, step even and above zero.
  PrimeSearchSieve(BigInteger base, BigInteger highest, BigInteger step);

  bool Next(BigInteger& candidate);  // false after the last one

 private:
  void Rebuild();

  BigInteger base_;  // the first member of the current window
  const BigInteger highest_, step_;
  BitVector excluded_{0};  // the window's members with a small factor
  int index_ = 0;
};

}  // namespace tarn::pubkey
