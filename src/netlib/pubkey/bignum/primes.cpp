/*
 * Finds probable primes by sieving out small factors first and giving the survivors Fermat tests
 * with random bases. The searches meet in FirstPrime, which takes candidates from a
 * PrimeSearchSieve until one passes or the sieve is empty. RandomPrime feeds it from a random
 * start, FindPrimeInProgression from the lowest fitting member, and RandomPrimeInRange calls the
 * latter on short random parts of its range. An error ends a search at once.
 */
#include "netlib/pubkey/bignum/primes.h"

#include <algorithm>

#include "netlib/pubkey/bignum/prime_search_sieve.h"

namespace tarn::pubkey {

namespace {

// The larger a random number, the less likely a composite one passes a single round.
int RoundsForSize(int bits) {
  struct Row {
    int below_bits, rounds;
  };
  // The first row that is larger than the size counts: 99 bits get 100 rounds, 512 bits get 16,
  // and 1024 or more get 4.
  constexpr Row kRows[] = {{100, 100}, {256, 43}, {512, 30}, {768, 16}, {1024, 8}};
  for (const Row& row : kRows)
    if (bits < row.below_bits) return row.rounds;
  return 4;
}

int FirstPrime(PrimeSearchSieve& sieve, int max_rounds, BigInteger& prime, bool* found) {
  BigInteger candidate;
  *found = false;
  while (!*found && sieve.Next(candidate))
    if (int error = IsProbablePrime(candidate, max_rounds, found)) return error;
  if (*found) prime = std::move(candidate);
  return 0;
}

}  // namespace

int IsProbablePrime(const BigInteger& number, int max_rounds, bool* prime) {
  *prime = false;
  // Turns away 2 along with the other even numbers.
  if (!number.IsOdd() || number <= BigInteger(1)) return 0;
  const int bits = number.GetBitLength();
  const BigInteger exponent = number.Sub(1);
  for (int round = std::min(max_rounds, RoundsForSize(bits)); round > 0; --round) {
    BigInteger base, power;
    // One bit less than the number has keeps the base below it.
    if (int error = BigInteger::RandomBits(bits - 1, base)) return error;
    if (int error = base.ModPow(exponent, number, power)) return error;
    // A prime leaves 1 for such a base, so one other result proves the number composite: for 15
    // and base 7, 7^14 leaves 4.
    if (power != BigInteger(1)) return 0;
  }
  *prime = true;
  return 0;
}

int RandomPrime(int bits, int max_rounds, BigInteger& prime) {
  // The largest number of that many bits, so the upward search can't gain a bit. If it gets there
  // without a prime, the loop draws a new start.
  const BigInteger highest = BigInteger::PowerOfTwo(bits).Sub(1);
  bool found = false;
  while (!found) {
    BigInteger start;
    if (int error = BigInteger::RandomBits(bits, start)) return error;
    PrimeSearchSieve sieve(start.IsOdd() ? start : start.Add(1), highest, 2);
    if (int error = FirstPrime(sieve, max_rounds, prime, &found)) return error;
  }
  return 0;
}

int FindPrimeInProgression(const Progression& range, BigInteger& prime, bool* found) {
  constexpr int kRounds = 5;
  BigInteger remainder = range.remainder, step = range.modulus;
  // Members of an odd modulus alternate between odd and even, so the search starts at an odd one
  // and doubles the step: remainder 2 modulo 5 becomes 7 modulo 10.
  if (step.IsOdd()) {  // every other member is even
    if (!remainder.IsOdd()) remainder = remainder.Add(step);
    step = step.ShiftLeft(1);
  }
  BigInteger distance;
  // The way from lowest up to the first member, never negative: for 7 modulo 10 and lowest 20, -13
  // modulo 10 is 7, which leads to 27.
  if (int error = remainder.Sub(range.lowest).Mod(step, distance)) return error;
  PrimeSearchSieve sieve(range.lowest.Add(distance), range.highest, step);
  return FirstPrime(sieve, kRounds, prime, found);
}

int RandomPrimeInRange(const Progression& range, BigInteger& prime, bool* found) {
  constexpr int kAttemptsBeforeDoubt = 15;
  const BigInteger span = range.highest.Sub(range.lowest);
  // A part spans about as many members as the highest number has bits, which keeps a single
  // attempt short.
  const BigInteger window = range.modulus.Mul(range.highest.GetBitLength());
  *found = false;
  for (int attempt = 0; !*found; ++attempt) {
    // After 15 empty parts a full search settles whether there is a prime at all. Its find is
    // dropped and the random attempts go on; the equality makes this happen once.
    if (attempt ==
        kAttemptsBeforeDoubt) {  // the first prime only proves that there is one: it can be guessed
      BigInteger first;
      if (int error = FindPrimeInProgression(range, first, found)) return error;
      if (!*found) return 0;
    }
    BigInteger offset;
    // The one added lets highest itself be drawn.
    if (int error = BigInteger::RandomBelow(span.Add(1), offset)) return error;
    Progression part = range;
    part.lowest = range.lowest.Add(offset);
    part.highest = std::min(part.lowest.Add(window), range.highest);
    if (int error = FindPrimeInProgression(part, prime, found)) return error;
  }
  return 0;
}

}  // namespace tarn::pubkey
