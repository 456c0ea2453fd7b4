/*
 * Draws two primes, derives the other numbers of an RSA key from them and writes them out as
 * bytes. Both generators share DrawNumbers, which keeps the first prime and draws the second anew
 * until the modulus has the wanted length and the caller's condition holds. They differ in how the
 * first prime is drawn and in that condition. Export fills the caller's key as the last step, so a
 * failure before it changes nothing there.
 */
#include "netlib/pubkey/rsa/rsa_key_generation.h"

#include <utility>

#include "netlib/pubkey/bignum/primes.h"

namespace tarn::pubkey {

namespace {

constexpr int kPublicExponent = 65537;
constexpr int kPrimeRounds = 100;

struct PrivateNumbers {
  BigInteger p, q;  // p > q
  BigInteger n, d;
};

// With a prime that leaves 1 the public exponent has no inverse, whatever the other prime is.
template <typename Draw>
int DrawPrime(Draw draw, BigInteger& prime) {
  // 65537 is prime, so it shares a factor with prime - 1 only if it divides it, which is just the
  // remainder 1 tested here.
  do {
    if (int error = draw(prime)) return error;
  } while (prime.Rem(kPublicExponent) == 1);
  return 0;
}

template <typename DrawFirst, typename Accept>
int DrawNumbers(int bits, DrawFirst draw_first, Accept accept, PrivateNumbers& key) {
  BigInteger first, second;
  if (int error = DrawPrime(draw_first, first)) return error;
  do {
    auto draw_second = [&](BigInteger& prime) { return RandomPrime(bits / 2, kPrimeRounds, prime); };
    if (int error = DrawPrime(draw_second, second)) return error;
    // Sorted into copies, since `first` has to survive for the next round.
    key.p = std::max(first, second);
    key.q = std::min(first, second);
    key.n = first.Mul(second);
    const BigInteger phi = first.Sub(1).Mul(second.Sub(1));
    // The inverse exists because DrawPrime has kept 65537 from dividing either factor of phi.
    if (int error = BigInteger(kPublicExponent).ModInverse(phi, key.d)) return error;
  } while (key.n.GetBitLength() != bits || !accept(key));
  return 0;
}

int Export(const PrivateNumbers& numbers, RsaKeyData& out) {
  // The names bind by position: they have to follow the order of PrivateNumbers's members.
  const auto& [p, q, n, d] = numbers;
  BigInteger q_inverse;
  // Modulo the larger prime, matching the q_inverse that RsaKeyData describes.
  if (int error = q.ModInverse(p, q_inverse)) return error;
  RsaKeyData key;
  const std::pair<BigInteger, String*> parts[] = {{kPublicExponent, &key.e},
                                                  {n, &key.n},
                                                  {p, &key.p},
                                                  {q, &key.q},
                                                  {d, &key.d},
                                                  {d.Rem(p.Sub(1)), &key.dp},
                                                  {d.Rem(q.Sub(1)), &key.dq},
                                                  {q_inverse, &key.q_inverse}};
  for (const auto& [number, bytes] : parts)
    if (int error = number.ToUnsignedBytes(*bytes)) return error;
  // Moved only when every number is converted, so `out` is never half filled.
  out = std::move(key);
  return 0;
}

}  // namespace

int RsaGenerateKeyRanged(int bits, RsaKeyData& key) {
  const int half = bits / 2;
  // For 1024 bits the range starts at 182 * 2 ^ 504, about 0.711 * 2 ^ 512. That is just above 2 ^
  // 512 divided by the root of 2, so two primes from it would always have a product of 1024 bits.
  // The second prime is drawn by length alone, hence the length test in DrawNumbers.
  const Progression range{BigInteger(182).ShiftLeft(half - 8), BigInteger::PowerOfTwo(half).Sub(1)};
  auto draw = [&](BigInteger& prime) {
    bool found;
    return RandomPrimeInRange(range, prime, &found);
  };
  PrivateNumbers numbers;
  if (int error = DrawNumbers(
          bits, draw, [](const PrivateNumbers&) { return true; }, numbers))
    return error;
  return Export(numbers, key);
}

int RsaGenerateKeySieved(int bits, RsaKeyData& key) {
  auto draw = [&](BigInteger& prime) { return RandomPrime(bits / 2, kPrimeRounds, prime); };
  // A bit length divisible by 8 means that the top bit of d's first byte is set. Such a d, of 2048
  // or 2040 bits for example, costs another second prime.
  auto accept = [](const PrivateNumbers& drawn) { return drawn.d.GetBitLength() % 8 != 0; };
  PrivateNumbers numbers;
  if (int error = DrawNumbers(bits, draw, accept, numbers)) return error;
  return Export(numbers, key);
}

}  // namespace tarn::pubkey
