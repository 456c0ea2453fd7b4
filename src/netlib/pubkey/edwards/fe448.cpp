/*
 * Computes modulo 2^448 - 2^224 - 1 on eight limbs of 56 bits. Here sums and differences are
 * carried at once by CarrySum, and products by Carry, so limbs stay only a little above 56 bits
 * between operations. That still leaves more than one pattern for a value: StrongReduce settles on
 * the one below the prime, and comparisons, the low bit and the bytes rely on it. Inversion is
 * built on the inverse square root.
 */
#include "netlib/pubkey/edwards/fe448.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "netlib/pubkey/bignum/words.h"

namespace tarn::pubkey {

namespace {

constexpr int kLimbs = 8;
constexpr int kLimbBits = 56;
constexpr uint64_t kLimbMask = (uint64_t{1} << kLimbBits) - 1;
constexpr int kMiddle = 4;  // the limb that begins at 2^224

// The prime is 2^448 - 1 less 2^224, so just the middle limb is one smaller than the rest.
constexpr uint64_t PrimeLimb(int i) {
  return i == kMiddle ? kLimbMask - 1 : kLimbMask;
}

// 2^448 is 2^224 + 1 here, so what leaves at the top comes back in the middle and at the bottom.
Fe448 Carry(DoubleWord (&columns)[kLimbs]) {
  DoubleWord carry = 0;
  for (DoubleWord& column : columns) {
    carry += column;
    column = static_cast<uint64_t>(carry) & kLimbMask;
    carry >>= kLimbBits;
  }
  // The columns are still DoubleWords, so adding the carry can't overflow. Limbs 0 and 4 then pass
  // their excess to 1 and 5, which may end slightly above 56 bits.
  columns[0] += carry;
  columns[kMiddle] += carry;
  Fe448 out;
  for (int i = 0; i < kLimbs; ++i) out.limbs[i] = static_cast<uint64_t>(columns[i]) & kLimbMask;
  out.limbs[1] += static_cast<uint64_t>(columns[0] >> kLimbBits);
  out.limbs[kMiddle + 1] += static_cast<uint64_t>(columns[kMiddle] >> kLimbBits);
  return out;
}

// One pass without a ripple: each limb hands its excess to the next, and what leaves the top goes
// to limbs 0 and 4. This is enough for sums, whose excess is a few units.
Fe448 CarrySum(const Fe448& sum) {
  const uint64_t top = sum.limbs[kLimbs - 1] >> kLimbBits;
  Fe448 out;
  for (int i = 0; i < kLimbs; ++i)
    out.limbs[i] = (sum.limbs[i] & kLimbMask) + (i > 0 ? sum.limbs[i - 1] >> kLimbBits : top);
  out.limbs[kMiddle] += top;
  return out;
}

Fe448 SquareTimes(Fe448 a, int times) {
  for (int i = 0; i < times; ++i) a = Fe448Square(a);
  return a;
}

// Below the prime, each limb below 2^56.
Fe448 StrongReduce(const Fe448& a) {
  // Brings the value below twice the prime, so that subtracting the prime once is enough.
  Fe448 reduced = CarrySum(a);
  // Signed, so that a borrow travels upward as -1.
  __int128 carry = 0;
  for (int i = 0; i < kLimbs; ++i) {
    carry += reduced.limbs[i];
    carry -= PrimeLimb(i);
    reduced.limbs[i] = static_cast<uint64_t>(carry) & kLimbMask;
    carry >>= kLimbBits;
  }
  // 5 minus the prime ends in a borrow, so the prime is added back and 5 remains. Prime + 5 gives
  // 5 without a borrow, and 0 is added. Both cases run the same steps.
  const uint64_t below_zero = static_cast<uint64_t>(carry);  // all ones, or 0
  uint64_t back = 0;
  for (int i = 0; i < kLimbs; ++i) {
    back += reduced.limbs[i] + (PrimeLimb(i) & below_zero);
    reduced.limbs[i] = back & kLimbMask;
    back >>= kLimbBits;
  }
  return reduced;
}

}  // namespace

Fe448 Fe448Add(const Fe448& a, const Fe448& b) {
  Fe448 sum;
  for (int i = 0; i < kLimbs; ++i) sum.limbs[i] = a.limbs[i] + b.limbs[i];
  return CarrySum(sum);
}

Fe448 Fe448Sub(const Fe448& a, const Fe448& b) {
  Fe448 difference;  // with twice the prime added, so that no limb goes below zero
  // Limbs of b may go up to 2^57 - 4, which carried numbers keep to.
  for (int i = 0; i < kLimbs; ++i) difference.limbs[i] = a.limbs[i] + 2 * PrimeLimb(i) - b.limbs[i];
  return CarrySum(difference);
}

// Of 0 this gives the limbs of the prime itself, one reason why zero can't be tested on raw limbs.
Fe448 Fe448Neg(const Fe448& a) {
  return Fe448Sub(Fe448{}, a);
}

Fe448 Fe448Mul(const Fe448& a, const Fe448& b) {
  // With a = a0 + a1·2^224 the product is a0·b0 + a1·b1 + ((a0 + a1)(b0 + b1) - a0·b0)·2^224. Columns from the
  // fourth on belong one half higher, where the same rule takes them back.
  uint64_t a_sum[kMiddle], b_sum[kMiddle];
  for (int i = 0; i < kMiddle; ++i) {
    a_sum[i] = a.limbs[i] + a.limbs[i + kMiddle];
    b_sum[i] = b.limbs[i] + b.limbs[i + kMiddle];
  }
  // Three half-size products, 48 multiplications in place of 64.
  DoubleWord low[2 * kMiddle] = {}, high[2 * kMiddle] = {}, both[2 * kMiddle] = {};
#pragma GCC unroll 4
  for (int i = 0; i < kMiddle; ++i) {
#pragma GCC unroll 4
    for (int j = 0; j < kMiddle; ++j) {
      low[i + j] += DoubleWord{a.limbs[i]} * b.limbs[j];
      high[i + j] += DoubleWord{a.limbs[i + kMiddle]} * b.limbs[j + kMiddle];
      both[i + j] += DoubleWord{a_sum[i]} * b_sum[j];
    }
  }
  // The lower columns of (both - low)·2^224 belong in the upper half. Its upper columns stand at
  // 2^448, so they count in both halves. In the upper half the upper columns of low then cancel
  // out, which is why they don't appear there. No column ends below zero, as both contains all
  // products of low.
  DoubleWord columns[kLimbs];
#pragma GCC unroll 4
  for (int i = 0; i < kMiddle; ++i) {
    columns[i] = low[i] + high[i] + both[i + kMiddle] - low[i + kMiddle];
    columns[i + kMiddle] = both[i] - low[i] + high[i + kMiddle] + both[i + kMiddle];
  }
  return Carry(columns);
}

Fe448 Fe448Square(const Fe448& a) {
  return Fe448Mul(a, a);
}

// A limb times 32 bits outgrows 64, hence the DoubleWord columns.
Fe448 Fe448MulSmall(const Fe448& a, uint32_t factor) {
  DoubleWord columns[kLimbs];
  for (int i = 0; i < kLimbs; ++i) columns[i] = DoubleWord{a.limbs[i]} * factor;
  return Carry(columns);
}

Fe448 Fe448InvSqrt(const Fe448& a) {
  // The exponent is 2^446 - 2^222 - 1: 223 ones, a zero, 222 ones.
  const Fe448 ones2 = Fe448Mul(Fe448Square(a), a);
  const Fe448 ones3 = Fe448Mul(Fe448Square(ones2), a);
  const Fe448 ones6 = Fe448Mul(SquareTimes(ones3, 3), ones3);
  const Fe448 ones9 = Fe448Mul(SquareTimes(ones6, 3), ones3);
  const Fe448 ones18 = Fe448Mul(SquareTimes(ones9, 9), ones9);
  // Twice 18 ones make 36; one more squaring and a factor a make 37.
  const Fe448 ones37 = Fe448Mul(Fe448Square(Fe448Mul(SquareTimes(ones18, 18), ones18)), a);
  const Fe448 ones74 = Fe448Mul(SquareTimes(ones37, 37), ones37);
  const Fe448 ones111 = Fe448Mul(SquareTimes(ones74, 37), ones37);
  const Fe448 ones222 = Fe448Mul(SquareTimes(ones111, 111), ones111);
  const Fe448 ones223 = Fe448Mul(Fe448Square(ones222), a);
  // One squaring more than ones222 has ones, which leaves the zero between the two runs.
  return Fe448Mul(SquareTimes(ones223, 223), ones222);
}

Fe448 Fe448Invert(const Fe448& a) {
  const Fe448 root = Fe448InvSqrt(Fe448Square(a));  // ±1/a, and its square is 1/a²
  // Squaring removes the unknown sign: 1/a² · a = 1/a.
  return Fe448Mul(Fe448Square(root), a);
}

void Fe448CondMove(Fe448& a, const Fe448& b, uint64_t move) {
  for (int i = 0; i < kLimbs; ++i) a.limbs[i] ^= (a.limbs[i] ^ b.limbs[i]) & (0 - move);
}

void Fe448CondSwap(Fe448& a, Fe448& b, uint64_t swap) {
  for (int i = 0; i < kLimbs; ++i) {
    const uint64_t change = (a.limbs[i] ^ b.limbs[i]) & (0 - swap);
    a.limbs[i] ^= change;
    b.limbs[i] ^= change;
  }
}

bool Fe448IsZero(const Fe448& a) {
  const Fe448 reduced = StrongReduce(a);
  return std::all_of(reduced.limbs, std::end(reduced.limbs), [](uint64_t limb) { return limb == 0; });
}

bool Fe448Equal(const Fe448& a, const Fe448& b) {
  // The same value can have different limbs, so the difference is reduced rather than the limbs
  // compared.
  return Fe448IsZero(Fe448Sub(a, b));
}

bool Fe448LowBit(const Fe448& a) {
  return (StrongReduce(a).limbs[0] & 1) != 0;
}

bool Fe448FromBytes(Fe448* out, const uint8_t* bytes) {
  for (int i = 0; i < kLimbs; ++i) {
    uint64_t limb = 0;
    // Seven bytes are one limb of 56 bits. They fill the low end of a little-endian word, and the
    // top byte stays 0 from the line above.
    std::memcpy(&limb, bytes + 7 * i, 7);
    out->limbs[i] = limb;
  }
  const Fe448 reduced = StrongReduce(*out);
  // Reduction changes the limbs just when they spell the prime or more: the prime itself would
  // come out as 0.
  return std::equal(reduced.limbs, std::end(reduced.limbs), out->limbs);
}

void Fe448ToBytes(uint8_t* out, const Fe448& a) {
  const Fe448 reduced = StrongReduce(a);
  for (int i = 0; i < kLimbs; ++i) std::memcpy(out + 7 * i, &reduced.limbs[i], 7);
}

}  // namespace tarn::pubkey
