// Probable primes for keys. Only numbers that were drawn here are ever tested, never somebody else's: the
// test is Fermat's, which a crafted number could pass.
//
// Every function returns 0 or CryptoError::kNotOnPlatform, when there are no random bytes; it then writes
// nothing.
#pragma once

#include "netlib/pubkey/bignum/big_integer.h"

namespace tarn::pubkey {

// Tries as many random bases as the number's size asks for, but at most `max_rounds`.
[[nodiscard]] int IsProbablePrime(const BigInteger& number, int max_rounds, bool* prime);

// A prime of exactly that many bits, at least 2.
[[nodiscard]] int RandomPrime(int bits, int max_rounds, BigInteger& prime);

// The numbers from `lowest` to `highest` that leave `remainder` when divided by `modulus`.
struct Progression {
  BigInteger lowest, highest;
  BigInteger remainder = 0, modulus = 1;
};

// The first odd prime of the progression, and a random one. `found` is false when it has none.
[[nodiscard]] int FindPrimeInProgression(const Progression& range, BigInteger& prime, bool* found);
[[nodiscard]] int RandomPrimeInRange(const Progression& range, BigInteger& prime, bool* found);

}  // namespace tarn::pubkey
