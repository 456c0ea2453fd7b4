// Diffie-Hellman by the platform, for primes of up to 4096 bits; larger ones are kDhGroupRefused. Codes are
// that, CryptoError::kNotOnPlatform and the platform's statuses; outputs are written last.
#pragma once

#include "netlib/pubkey/bignum/big_integer.h"

namespace tarn::pubkey {

struct DhGroup {
  const BigInteger& p;
  const BigInteger& g;
};

// A new private value x, with the public one.
[[nodiscard]] int CngGenerateDhKey(const DhGroup& group, BigInteger& x, BigInteger& own_public);

// The secret as a number.
[[nodiscard]] int CngComputeDhSecret(const BigInteger& peer_public, const BigInteger& x, const DhGroup& group,
                                     BigInteger& z);

// A key from the secret by one of the platform's functions: "HASH", "HMAC", …
struct DhKdf {
  const char16_t* function;
  const char* hash_name;
  ByteView prepend = {};
  ByteView append = {};
};
[[nodiscard]] int DhAgreeCngWithKdf(const BigInteger& peer_public, const BigInteger& own_public,
                                    const BigInteger& x, const DhGroup& group, const DhKdf& kdf,
                                    ByteString& key);

}  // namespace tarn::pubkey
