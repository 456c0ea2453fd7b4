/*
 * Computes modulo 2^255 - 19 on limbs that may outgrow their 51 bits for a while. Multiplications
 * collect DoubleWord columns and pass them to Carry, which brings the limbs back, while Add and
 * Sub leave them grown. One value can have several limb patterns; Fe25519ToBytes finds the one
 * below the prime, and the tests for sign and zero go through it. Inversion and the power for
 * square roots share one chain of squarings.
 */
#include "netlib/pubkey/edwards/fe25519.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "netlib/pubkey/bignum/words.h"

namespace tarn::pubkey {

namespace {

constexpr uint64_t kLimbMask = (uint64_t{1} << 51) - 1;

// 4 · (2^255 - 19): what is added before a subtraction, so that no limb goes below zero.
constexpr uint64_t kBiasLowest = 4 * (kLimbMask - 18);
// Just under 2^53, so what is subtracted may have limbs up to that: a product or the sum of two
// fits, the result of a Sub may not.
constexpr uint64_t kBias = 4 * kLimbMask;

// Column i counts multiples of 2^(51·i). What leaves the top is worth 2^255, so it returns 19-fold
// to limb 0. Afterwards limb 1 can be slightly above 51 bits, and the number may still be the
// prime or more.
Fe25519 Carry(const DoubleWord (&columns)[5]) {
  Fe25519 out;
  DoubleWord carry = 0;
  for (int i = 0; i < 5; ++i) {
    carry += columns[i];
    out.limbs[i] = static_cast<uint64_t>(carry) & kLimbMask;
    carry >>= 51;
  }
  // This sum must fit 64 bits, so the carry has to stay below about 2^64 / 19.
  const uint64_t lowest = out.limbs[0] + static_cast<uint64_t>(carry) * 19;
  out.limbs[0] = lowest & kLimbMask;
  out.limbs[1] += lowest >> 51;
  return out;
}

Fe25519 Carry(const Fe25519& f) {
  return Carry({f.limbs[0], f.limbs[1], f.limbs[2], f.limbs[3], f.limbs[4]});
}

Fe25519 SquareTimes(Fe25519 f, int times) {
  for (int i = 0; i < times; ++i) f = Fe25519Square(f);
  return f;
}

struct PowerChain {
  Fe25519 to_11;
  Fe25519 to_250_ones;  // z^(2^250 - 1)
};

// Each onesN is z^(2^N - 1). Squaring N times shifts the exponent left by N bits, and the
// multiplication fills the gap with ones. The start: z11 squared is z^22, times z9 gives z^31,
// five ones.
PowerChain RaiseTo250Ones(const Fe25519& z) {
  const Fe25519 z2 = Fe25519Square(z);
  const Fe25519 z9 = Fe25519Mul(SquareTimes(z2, 2), z);
  const Fe25519 z11 = Fe25519Mul(z9, z2);
  const Fe25519 ones5 = Fe25519Mul(Fe25519Square(z11), z9);
  const Fe25519 ones10 = Fe25519Mul(SquareTimes(ones5, 5), ones5);
  const Fe25519 ones20 = Fe25519Mul(SquareTimes(ones10, 10), ones10);
  const Fe25519 ones40 = Fe25519Mul(SquareTimes(ones20, 20), ones20);
  const Fe25519 ones50 = Fe25519Mul(SquareTimes(ones40, 10), ones10);
  const Fe25519 ones100 = Fe25519Mul(SquareTimes(ones50, 50), ones50);
  const Fe25519 ones200 = Fe25519Mul(SquareTimes(ones100, 100), ones100);
  return {z11, Fe25519Mul(SquareTimes(ones200, 50), ones50)};
}

}  // namespace

Fe25519 Fe25519Add(const Fe25519& f, const Fe25519& g) {
  Fe25519 out;
  for (int i = 0; i < 5; ++i) out.limbs[i] = f.limbs[i] + g.limbs[i];
  return out;
}

Fe25519 Fe25519Sub(const Fe25519& f, const Fe25519& g) {
  Fe25519 out;
  // The bias comes before the subtraction, or the unsigned limb would wrap.
  out.limbs[0] = f.limbs[0] + kBiasLowest - g.limbs[0];
  for (int i = 1; i < 5; ++i) out.limbs[i] = f.limbs[i] + kBias - g.limbs[i];
  return out;
}

// Carries, unlike Sub, so the result can be subtracted again. Of 0 it gives the limbs of the prime
// itself, which only ToBytes turns into 0.
Fe25519 Fe25519Neg(const Fe25519& f) {
  return Carry(Fe25519Sub(Fe25519{}, f));
}

Fe25519 Fe25519Mul(const Fe25519& f, const Fe25519& g) {
  const uint64_t f0 = f.limbs[0], f1 = f.limbs[1], f2 = f.limbs[2], f3 = f.limbs[3], f4 = f.limbs[4];
  const uint64_t g0 = g.limbs[0], g1 = g.limbs[1], g2 = g.limbs[2], g3 = g.limbs[3], g4 = g.limbs[4];
  // 2^255 is 19 here, so what a product has above it comes back 19 times at the bottom.
  const uint64_t g1_19 = g1 * 19, g2_19 = g2 * 19, g3_19 = g3 * 19, g4_19 = g4 * 19;
  using W = DoubleWord;
  // Product fi·gj belongs to column i + j, and from column 5 on it drops five columns with the
  // factor 19: f1·g4 lands in column 0.
  return Carry({W{f0} * g0 + W{f1} * g4_19 + W{f2} * g3_19 + W{f3} * g2_19 + W{f4} * g1_19,
                W{f0} * g1 + W{f1} * g0 + W{f2} * g4_19 + W{f3} * g3_19 + W{f4} * g2_19,
                W{f0} * g2 + W{f1} * g1 + W{f2} * g0 + W{f3} * g4_19 + W{f4} * g3_19,
                W{f0} * g3 + W{f1} * g2 + W{f2} * g1 + W{f3} * g0 + W{f4} * g4_19,
                W{f0} * g4 + W{f1} * g3 + W{f2} * g2 + W{f3} * g1 + W{f4} * g0});
}

// fi·fj and fj·fi are taken once and doubled, which leaves 15 products of 25.
Fe25519 Fe25519Square(const Fe25519& f) {
  const uint64_t f0 = f.limbs[0], f1 = f.limbs[1], f2 = f.limbs[2], f3 = f.limbs[3], f4 = f.limbs[4];
  const uint64_t f0_2 = f0 * 2, f1_2 = f1 * 2, f3_19 = f3 * 19, f4_19 = f4 * 19;
  using W = DoubleWord;
  return Carry({W{f0} * f0 + W{f1_2} * f4_19 + W{f2 * 2} * f3_19,  //
                W{f0_2} * f1 + W{f2 * 2} * f4_19 + W{f3} * f3_19,  //
                W{f0_2} * f2 + W{f1} * f1 + W{f3 * 2} * f4_19,     //
                W{f0_2} * f3 + W{f1_2} * f2 + W{f4} * f4_19,       //
                W{f0_2} * f4 + W{f1_2} * f3 + W{f2} * f2});
}

Fe25519 Fe25519Mul121666(const Fe25519& f) {
  DoubleWord columns[5];
  for (int i = 0; i < 5; ++i) columns[i] = DoubleWord{f.limbs[i]} * 121666;
  return Carry(columns);
}

Fe25519 Fe25519Invert(const Fe25519& z) {
  const PowerChain chain = RaiseTo250Ones(z);
  // The exponent is (2^250 - 1)·32 + 11 = 2^255 - 21, the prime less 2.
  return Fe25519Mul(SquareTimes(chain.to_250_ones, 5), chain.to_11);
}

Fe25519 Fe25519Pow22523(const Fe25519& z) {
  // (2^250 - 1)·4 + 1 = 2^252 - 3.
  return Fe25519Mul(SquareTimes(RaiseTo250Ones(z).to_250_ones, 2), z);
}

void Fe25519CondMove(Fe25519& f, const Fe25519& g, uint64_t move) {
  // 0 - move is all ones for 1 and zero for 0. Any other value would mix bits of both numbers.
  for (int i = 0; i < 5; ++i) f.limbs[i] ^= (f.limbs[i] ^ g.limbs[i]) & (0 - move);
}

void Fe25519CondSwap(Fe25519& f, Fe25519& g, uint64_t swap) {
  for (int i = 0; i < 5; ++i) {
    const uint64_t change = (f.limbs[i] ^ g.limbs[i]) & (0 - swap);
    f.limbs[i] ^= change;
    g.limbs[i] ^= change;
  }
}

// Needs the reduced bytes: adding the odd prime to a number flips its lowest bit.
bool Fe25519IsNegative(const Fe25519& f) {
  uint8_t bytes[Fe25519::kBytes];
  Fe25519ToBytes(bytes, f);
  return (bytes[0] & 1) != 0;
}

bool Fe25519IsNonZero(const Fe25519& f) {
  uint8_t bytes[Fe25519::kBytes];
  Fe25519ToBytes(bytes, f);
  return std::any_of(bytes, std::end(bytes), [](uint8_t byte) { return byte != 0; });
}

Fe25519 Fe25519FromBytes(const uint8_t* bytes) {
  uint64_t words[4];
  std::memcpy(words, bytes, sizeof words);
  // Limb 1 begins at bit 51: 13 bits from the first word and 38 from the second. The copied words
  // are taken as little-endian.
  return {{words[0] & kLimbMask, (words[0] >> 51 | words[1] << 13) & kLimbMask,
           (words[1] >> 38 | words[2] << 26) & kLimbMask, (words[2] >> 25 | words[3] << 39) & kLimbMask,
           words[3] >> 12 & kLimbMask}};
}

void Fe25519ToBytes(uint8_t* out, const Fe25519& f) {
  // Twice, because the first pass can leave limb 1 too large. Then t is below 2^255, and one
  // subtraction of the prime is enough.
  Fe25519 t = Carry(Carry(f));
  // Whether t reaches the prime shows as the carry out of t + 19.
  uint64_t quotient = 19;
  for (uint64_t limb : t.limbs) quotient = (limb + quotient) >> 51;
  // Adding 19 and losing the carry at 2^255 subtracts the prime. For t = prime + 2 the sum is
  // 2^255 + 2, and 2 is left.
  uint64_t carry = 19 * quotient;
  for (uint64_t& limb : t.limbs) {
    carry += limb;
    limb = carry & kLimbMask;
    carry >>= 51;
  }
  const uint64_t words[4] = {t.limbs[0] | t.limbs[1] << 51, t.limbs[1] >> 13 | t.limbs[2] << 38,
                             t.limbs[2] >> 26 | t.limbs[3] << 25, t.limbs[3] >> 39 | t.limbs[4] << 12};
  std::memcpy(out, words, sizeof words);
}

}  // namespace tarn::pubkey
