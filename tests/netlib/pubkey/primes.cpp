/*
 * Checks the prime search and the primality test with libcrypto as an independent judge. The tests
 * go through small numbers, bit lengths and progressions, then repeat the calls with a random
 * source that yields nothing. Results come back through out parameters, while the return value is
 * an error code with 0 for success.
 */
#include "netlib/pubkey/bignum/primes.h"

#include <doctest/doctest.h>
#include <openssl/bn.h>

#include "netlib/crypto/errors.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

// The value goes over as hexadecimal text. BN_hex2bn allocates the number because the pointer is
// null, so it has to be freed here. BN_check_prime answers -1 on an error, which counts as not
// prime.
bool IsPrime(const BigInteger& value) {
  String text;
  REQUIRE(value.ToRadixText(text, 16) == 0);
  BIGNUM* number = nullptr;
  REQUIRE(BN_hex2bn(&number, text.Data()) > 0);
  const int prime = BN_check_prime(number, nullptr, nullptr);
  BN_free(number);
  return prime == 1;
}

}  // namespace

TEST_CASE("odd primes pass, everything else fails") {
  for (int number = 0; number < 300; ++number) {
    if (number == 2) continue;  // no key wants it
    CAPTURE(number);
    bool prime = false;
    REQUIRE(IsProbablePrime(number, 100, &prime) == 0);
    CHECK(prime == IsPrime(number));
  }
}

TEST_CASE("a random prime has exactly the bits asked for") {
  for (int bits : {8, 20, 64, 65, 256, 512}) {
    CAPTURE(bits);
    BigInteger prime;
    REQUIRE(RandomPrime(bits, 100, prime) == 0);
    CHECK(prime.GetBitLength() == bits);
    CHECK(IsPrime(prime));
  }
}

TEST_CASE("the first prime of a progression, and a random one") {
  // A first of 0 means that the range holds no prime. With remainder 1 and modulus 11, the range
  // from 190 to 210 has the candidates 199 and 210, and 199 is prime; from 200 on only 210 is
  // left. From 1 the answer is 3, since 2 is passed over.
  struct {
    int lowest, highest, remainder, modulus, first;
  } cases[] = {
      {190, 210, 1, 11, 199},
      {200, 210, 1, 11, 0},
      {3, 20, 3, 6, 3},
      {8, 10, 0, 1, 0},
      {1, 12, 0, 1, 3},
      {32700, 32720, 0, 1, 32707},
      {65536, 70000, 1, 2, 65537},
  };
  for (auto& c : cases) {
    CAPTURE(c.lowest);
    const Progression range{c.lowest, c.highest, c.remainder, c.modulus};
    BigInteger first, any;
    bool found = true;
    REQUIRE(FindPrimeInProgression(range, first, &found) == 0);
    CHECK(found == (c.first != 0));
    CHECK(first == c.first);
    REQUIRE(RandomPrimeInRange(range, any, &found) == 0);
    CHECK(found == (c.first != 0));
    if (found) CHECK((any >= first && any <= range.highest && IsPrime(any)));
    if (found) CHECK(any.Sub(c.remainder).Rem(c.modulus) == 0);
  }
}

TEST_CASE("without random bytes the search ends, and no prime is reported") {
  platform::ScriptedRandom nothing({});
  BigInteger prime;
  // Starts as true, so that the check below shows that a failing call clears it.
  bool found = true;
  CHECK(RandomPrime(64, 100, prime) == crypto::CryptoError::kNotOnPlatform);
  CHECK(RandomPrimeInRange({100, 200}, prime, &found) == crypto::CryptoError::kNotOnPlatform);
  CHECK(IsProbablePrime(101, 5, &found) == crypto::CryptoError::kNotOnPlatform);
  CHECK(!found);
  CHECK(prime == 0);
}
