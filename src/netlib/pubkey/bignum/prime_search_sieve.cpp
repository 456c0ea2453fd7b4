/*
 * Steps through an arithmetic progression and passes over members that a small odd prime divides.
 * Rebuild covers a window of up to kWindow members starting at base_, with one bit for each, and
 * Next hands out the clear ones in rising order. When a window is used up, Next moves base_ past
 * it and rebuilds; a window without members ends the walk. An odd base and an even step keep the
 * members odd, so 2 needs no sieving.
 */
#include "netlib/pubkey/bignum/prime_search_sieve.h"

#include <algorithm>
#include <vector>

namespace tarn::pubkey {

namespace {

constexpr int kWindow = 32768;
constexpr int kSmallPrimeLimit = 32720;

std::vector<Word> OddPrimesBelow(int limit) {
  BitVector excluded(limit / 2);  // bit i stands for 2i + 1
  std::vector<Word> primes;
  for (int i = excluded.FindNextClear(1); i != -1; i = excluded.FindNextClear(i + 1)) {
    const int prime = 2 * i + 1;
    primes.push_back(static_cast<Word>(prime));
    // A step of `prime` bits is 2 * prime in the numbers: for 3 the bits 1, 4, 7 … stand for 3, 9,
    // 15. The prime's own bit is set too, but it is in the list by then.
    excluded.SetRange(i, prime);
  }
  return primes;
}

const std::vector<Word>& SmallPrimes() {
  static const std::vector<Word> primes = OddPrimesBelow(kSmallPrimeLimit);
  return primes;
}

// value ^ (prime - 2), which Fermat's little theorem makes the inverse; 0 for 0.
Word InverseModuloPrime(Word value, Word prime) {
  Word inverse = 1;
  for (Word exponent = prime - 2; exponent != 0; exponent >>= 1) {
    // Both factors are below a prime under 2^15, so the product can't overflow a Word.
    if ((exponent & 1) != 0) inverse = inverse * value % prime;
    value = value * value % prime;
  }
  return inverse;
}

}  // namespace

PrimeSearchSieve::PrimeSearchSieve(BigInteger base, BigInteger highest, BigInteger step)
    : base_(std::move(base)), highest_(std::move(highest)), step_(std::move(step)) {
  Rebuild();
}

void PrimeSearchSieve::Rebuild() {
  index_ = 0;
  // The number of members left, or 0 when the base is past the end: 11 to 30 in steps of 6 gives
  // 19 / 6 + 1 = 4, namely 11, 17, 23 and 29.
  const BigInteger left = base_ > highest_ ? 0 : highest_.Sub(base_).Div(step_).Add(1);
  excluded_ = BitVector(static_cast<int>(std::min<BigInteger>(left, kWindow).Low64()));
  for (const Word prime : SmallPrimes()) {
    const Word inverse = InverseModuloPrime(step_.Magnitude().ModWord(prime), prime);
    if (inverse == 0) continue;  // all members leave the same remainder
    const Word remainder = base_.Magnitude().ModWord(prime);
    // The first member that the prime divides, from base + first * step = 0 modulo the prime. For
    // base 11, step 6 and prime 7 the remainder is 4 and the inverse 6, so first is 3 * 6 % 7 = 4,
    // and 11 + 24 = 35.
    Word first = (prime - remainder) * inverse % prime;
    const bool is_the_prime =
        base_ <= static_cast<int64_t>(prime) &&
        base_.Add(step_.Mul(static_cast<int64_t>(first))) == static_cast<int64_t>(prime);
    // A small prime that is itself a member has to stay in; its next multiple comes `prime`
    // members later.
    if (is_the_prime) first += prime;
    excluded_.SetRange(static_cast<int>(first), static_cast<int>(prime));
  }
}

bool PrimeSearchSieve::Next(BigInteger& candidate) {
  while (excluded_.Count() > 0) {
    const int member = excluded_.FindNextClear(index_);
    if (member != -1) {
      index_ = member + 1;
      candidate = base_.Add(step_.Mul(member));
      return true;
    }
    // Must come before Rebuild, which counts the members left from base_ and starts index_ at 0
    // again.
    base_ = base_.Add(step_.Mul(excluded_.Count()));
    Rebuild();
  }
  return false;
}

}  // namespace tarn::pubkey
