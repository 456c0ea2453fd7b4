#include "netlib/pubkey/dsa/dsa_key_generation.h"

#include <utility>

#include "netlib/pubkey/bignum/primes.h"
#include "netlib/pubkey/key_size.h"

namespace tarn::pubkey {

namespace {

struct Domain {
  BigInteger p, q;
};

int DrawDomain(int bits, Domain& domain) {
  const int private_bits = bits < 2048 ? 160 : 256;
  bool found = false;
  while (!found) {
    const Progression q_range{BigInteger::PowerOfTwo(private_bits - 1), BigInteger::PowerOfTwo(private_bits).Sub(1)};
    if (int error = RandomPrimeInRange(q_range, domain.q, &found)) return error;
    const Progression p_range{BigInteger::PowerOfTwo(bits - 1), BigInteger::PowerOfTwo(bits).Sub(1), 1, domain.q};
    if (int error = RandomPrimeInRange(p_range, domain.p, &found)) return error;
  }
  return 0;
}

int FindGenerator(const Domain& domain, BigInteger& g) {
  const BigInteger exponent = domain.p.Sub(1).Div(domain.q);
  g = 1;
  for (BigInteger h = 2; g == 1; h = h.Add(1))
    if (int error = h.ModPow(exponent, domain.p, g)) return error;
  return 0;
}

int MakeKey(const Domain& domain, DsaKeyData& out) {
  BigInteger g, x, y;
  if (int error = FindGenerator(domain, g)) return error;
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

}  // namespace tarn::pubkey
