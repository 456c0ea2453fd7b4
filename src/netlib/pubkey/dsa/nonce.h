// What a DSA signature computes with its secret number k. Whoever can tell short ones from long ones, over many
// signatures, has the private key; so neither of these takes as long as k is.
//
// Both return 0, PubkeyError::kNotInvertible or CryptoError::kNotOnPlatform, when there are no random bytes.
#pragma once

#include "netlib/pubkey/bignum/big_integer.h"

namespace tarn::pubkey {

// Another exponent for the same power of a base of order q, always more than 64 bits longer than q.
[[nodiscard]] int DsaHideExponent(const BigInteger& k, const BigInteger& q, BigInteger& exponent);

// 1 / k modulo q, for k from 1 to q - 1.
[[nodiscard]] int DsaInvertHidden(const BigInteger& k, const BigInteger& q, BigInteger& inverse);

}  // namespace tarn::pubkey
