/*
 * Makes DSA keys in two steps: a domain of primes p and q where q divides p - 1, then a generator
 * and a key pair in it. The two public functions differ only in the domain, which comes from a
 * random search or from SHA-1 digests of a random seed. MakeKey does the rest for both and writes
 * the caller's key only at its end.
 */
#include "netlib/pubkey/dsa/dsa_key_generation.h"

#include <array>
#include <utility>

#include "netlib/crypto/primitives/sha1.h"
#include "netlib/pubkey/bignum/primes.h"
#include "netlib/pubkey/key_size.h"

namespace tarn::pubkey {

namespace {

constexpr int kSeedBits = 160;  // also of SHA-1 and of q

struct Domain {
  BigInteger p, q;
};

int DrawDomain(int bits, Domain& domain) {
  // q gets 160 bits for a p of 1024 and 256 bits from 2048 on.
  const int private_bits = bits < 2048 ? 160 : 256;
  bool found = false;
  while (!found) {
    const Progression q_range{BigInteger::PowerOfTwo(private_bits - 1),
                              BigInteger::PowerOfTwo(private_bits).Sub(1)};
    if (int error = RandomPrimeInRange(q_range, domain.q, &found)) return error;
    // The lower bound gives p its exact length, and being 1 modulo q makes (p - 1) / q in
    // FindGenerator a whole number. When no such p is found, the loop starts over with a new q.
    const Progression p_range{BigInteger::PowerOfTwo(bits - 1), BigInteger::PowerOfTwo(bits).Sub(1), 1,
                              domain.q};
    if (int error = RandomPrimeInRange(p_range, domain.p, &found)) return error;
  }
  return 0;
}

// Since q is prime, h ^ ((p - 1) / q) is either 1 or of order q, so the first result other than 1
// will do. For p = 23 and q = 11 the exponent is 2, and h = 2 gives g = 4.
int FindGenerator(const Domain& domain, BigInteger& g) {
  const BigInteger exponent = domain.p.Sub(1).Div(domain.q);
  g = 1;
  for (BigInteger h = 2; g == 1; h = h.Add(1))
    if (int error = h.ModPow(exponent, domain.p, g)) return error;
  return 0;
}

using Digest = std::array<uint8_t, crypto::Sha1::kDigestSize>;

Digest Sha1Of(const BigInteger& seed) {
  Digest bytes, digest;
  seed.ToBytesBE(bytes.data(), bytes.size());  // modulo 2 ^ 160
  crypto::Sha1 sha1;
  sha1.Update(bytes.data(), bytes.size());
  sha1.Finish(digest.data());
  return digest;
}

// A prime q out of the digests of the seed and of the number after it.
int DrawSeededOrder(BigInteger& seed, BigInteger& q) {
  constexpr int kRounds = 20;
  for (bool is_prime = false; !is_prime;) {
    if (int error = BigInteger::RandomBelow(BigInteger::PowerOfTwo(kSeedBits), seed)) return error;
    Digest bytes = Sha1Of(seed);
    const Digest second = Sha1Of(seed.Add(1));
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= second[i];
    // The top bit makes q exactly 160 bits long, the lowest one makes it odd.
    bytes.front() |= 0x80;
    bytes.back() |= 1;
    q = BigInteger::FromBytes(bytes);
    if (int error = IsProbablePrime(q, kRounds, &is_prime)) return error;
  }
  return 0;
}

// Digests of the numbers from `first` on, as many as the prime is long, brought to 1 modulo 2q.
BigInteger SeededCandidate(int bits, const BigInteger& first, const BigInteger& q) {
  BigInteger joined;
  // For 1024 bits this joins 7 digests, i from 0 to 6, with the first one lowest. DrawSeededDomain
  // steps by the same count, so the two formulas must change together.
  for (int i = 0; i <= (bits - 1) / kSeedBits; ++i)
    joined = joined.Add(BigInteger::FromBytes(Sha1Of(first.Add(i))).ShiftLeft(i * kSeedBits));
  const BigInteger top = BigInteger::PowerOfTwo(bits - 1), x = joined.Rem(top).Add(top);
  // Takes off what x has beyond 1 modulo 2q, so the result is odd and q divides it less 1. With q
  // = 11 and x = 100 the remainder is 12, and 100 - 11 = 89 = 4 * 22 + 1.
  return x.Sub(x.Rem(q.ShiftLeft(1)).Sub(1));
}

int DrawSeededDomain(int bits, Domain& domain) {
  constexpr int kRounds = 10, kCandidates = 4096;
  const int digests = (bits - 1) / kSeedBits + 1;
  for (;;) {
    BigInteger seed;
    if (int error = DrawSeededOrder(seed, domain.q)) return error;
    for (int counter = 0; counter < kCandidates; ++counter) {
      // The seed and the number after it went into q, so p starts at seed + 2; with 7 digests
      // each, the next candidate starts at seed + 9. After 4096 candidates a new seed and a new q
      // are drawn.
      domain.p = SeededCandidate(bits, seed.Add(2 + counter * digests), domain.q);
      // Taking off the remainder can bring a candidate below 2 ^ (bits - 1), one bit too short.
      if (domain.p.GetBitLength() < bits) continue;
      bool is_prime;
      if (int error = IsProbablePrime(domain.p, kRounds, &is_prime)) return error;
      if (is_prime) return 0;
    }
  }
}

int MakeKey(const Domain& domain, DsaKeyData& out) {
  BigInteger g, x, y;
  if (int error = FindGenerator(domain, g)) return error;
  // x starts at 0, so this draws at least once and ends with x from 1 to q - 1.
  while (x == 0)
    if (int error = BigInteger::RandomBelow(domain.q, x)) return error;
  if (int error = g.ModPow(x, domain.p, y)) return error;

  DsaKeyData key;
  const std::pair<const BigInteger*, String*> parts[] = {
      {&domain.p, &key.p}, {&domain.q, &key.q}, {&g, &key.g}, {&y, &key.y}, {&x, &key.x}};
  for (const auto& [number, bytes] : parts)
    if (int error = number->ToUnsignedBytes(*bytes)) return error;
  out = std::move(key);
  return 0;
}

}  // namespace

int DsaGenerateKey(int bits, DsaKeyData& key) {
  if (int error = KeySizeCheck(kDsaKeySizes, bits)) return error;
  Domain domain;
  if (int error = DrawDomain(bits, domain)) return error;
  return MakeKey(domain, key);
}

// Makes a whole key with x and y, not just the domain; the seed isn't handed out.
int DsaGenerateParameters(int bits, DsaKeyData& key) {
  if (int error = KeySizeCheck(kDsaKeySizes, bits)) return error;
  Domain domain;
  if (int error = DrawSeededDomain(bits, domain)) return error;
  return MakeKey(domain, key);
}

}  // namespace tarn::pubkey
