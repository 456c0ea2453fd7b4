// The sizes in which keys are made.
#pragma once

#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

struct KeySizeRule {
  int min_bits, max_bits, step;
};
constexpr KeySizeRule kRsaKeySizes{384, 4096, 8};
constexpr KeySizeRule kDsaKeySizes{512, 4096, 64};

// Both bounds are allowed, and the step counts from zero: 1000 bits pass for RSA but not for DSA,
// as 1000 % 64 is 40.
[[nodiscard]] constexpr int KeySizeCheck(const KeySizeRule& rule, int bits) {
  const bool allowed = bits >= rule.min_bits && bits <= rule.max_bits && bits % rule.step == 0;
  return allowed ? 0 : int{PubkeyError::kKeySize};
}

}  // namespace tarn::pubkey
