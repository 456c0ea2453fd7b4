/*
 * Adds, doubles and multiplies points, moving them between four forms. An addition takes an
 * Extended and a Cached point, a doubling takes a Projective one, and both return a Completed
 * point, which must be multiplied out before the next step. Fixed tables of base multiples are
 * built on first use. Ge25519ScalarMultBase reads their rows in full with signed digits; the
 * Vartime function skips zeros and indexes directly. Decoding hands back the negative of the
 * encoded point, which the rest has to allow for.
 */
#include "netlib/pubkey/edwards/ge25519.h"

#include <algorithm>
#include <array>

namespace tarn::pubkey {

namespace {

constexpr Fe25519 kD = {
    {0x34dca135978a3, 0x1a8283b156ebd, 0x5e7a26001c029, 0x739c663a03cbb, 0x52036cee2b6ff}};
// Twice kD, reduced: the doubling passes 2^255, so the lowest limb is twice that of kD plus 19.
constexpr Fe25519 k2D = {
    {0x69b9426b2f159, 0x35050762add7a, 0x3cf44c0038052, 0x6738cc7407977, 0x2406d9dc56dff}};
constexpr Fe25519 kSqrtMinus1 = {
    {0x61b274a0ea0b0, 0x0d5a5fc8f189d, 0x7ef5e9cbd0c60, 0x78595a6804c9e, 0x2b8324804fc1d}};

constexpr Ge25519Cached kCachedNeutral = {kFe25519One, kFe25519One, kFe25519One, {}};

constexpr int kRows = 32;
// Half of what unsigned digits would need, as negative ones are made from the positive.
constexpr int kMultiples = 8;
using Multiples = std::array<Ge25519Cached, kMultiples>;

Ge25519Extended Double(const Ge25519Extended& p) {
  return Ge25519CompletedToExtended(Ge25519DoubleProjective(Ge25519ExtendedToProjective(p)));
}

// Doubling reads no t, so the first three results go to the Projective form and save a
// multiplication each. Only the last one needs t.
Ge25519Extended SixteenTimes(const Ge25519Extended& p) {
  Ge25519Projective doubled = Ge25519ExtendedToProjective(p);
  for (int i = 0; i < 3; ++i) doubled = Ge25519CompletedToProjective(Ge25519DoubleProjective(doubled));
  return Ge25519CompletedToExtended(Ge25519DoubleProjective(doubled));
}

// p, p + step, p + 2·step, …
Multiples Series(Ge25519Extended p, const Ge25519Cached& step) {
  Multiples multiples;
  for (Ge25519Cached& multiple : multiples) {
    multiple = Ge25519ExtendedToCached(p);
    // The step may equal p, as it does for the rows; the addition covers that too.
    p = Ge25519CompletedToExtended(Ge25519Add(p, step));
  }
  return multiples;
}

// 1, 3, 5 up to 15 times p, so the odd multiple w is at index w / 2.
Multiples OddMultiples(const Ge25519Extended& p) {
  return Series(p, Ge25519ExtendedToCached(Double(p)));
}

Ge25519Extended BasePoint() {
  uint8_t negative[Fe25519::kBytes];
  std::fill(negative, std::end(negative), 0x66);
  // These bytes spell the negative of the base point, with the sign bit set in 0xe6.
  // Ge25519FromBytes negates what it decodes, so the base point itself comes out.
  negative[0] = 0x58;
  negative[31] = 0xe6;
  Ge25519Extended base = {};
  return Ge25519FromBytes(&base, negative) ? base : kGe25519Neutral;
}

struct BaseTables {
  std::array<Multiples, kRows> rows;  // 1 to 8 times 256^row · base
  Multiples odd;

  BaseTables() : odd(OddMultiples(BasePoint())) {
    Ge25519Extended p = BasePoint();
    for (Multiples& row : rows) {
      row = Series(p, Ge25519ExtendedToCached(p));
      p = SixteenTimes(SixteenTimes(p));
    }
  }
};

const BaseTables& Base() {
  static const BaseTables tables;
  return tables;
}

void CondMove(Ge25519Cached& t, const Ge25519Cached& u, uint64_t move) {
  Fe25519CondMove(t.y_plus_x, u.y_plus_x, move);
  Fe25519CondMove(t.y_minus_x, u.y_minus_x, move);
  Fe25519CondMove(t.z, u.z, move);
  Fe25519CondMove(t.t2d, u.t2d, move);
}

// digit times the row's first point, for a digit from -8 to 8. Every entry is read, whatever the digit is.
Ge25519Cached Select(const Multiples& row, int digit) {
  // The sign bit, 1 for digits below zero.
  const uint64_t negative = static_cast<uint32_t>(digit) >> 31;
  const uint64_t magnitude = static_cast<uint64_t>(digit < 0 ? -digit : digit);
  Ge25519Cached chosen = kCachedNeutral;
  // Entry i holds i + 1 times the point. For digit -3 the magnitude 3 matches at i = 2; for digit
  // 0 nothing matches and the neutral point stays.
  for (uint64_t i = 0; i < kMultiples; ++i) CondMove(chosen, row[i], ((magnitude ^ (i + 1)) - 1) >> 63);
  // The negative swaps y + x with y - x and negates t2d. It is computed for each digit and moved
  // only when wanted.
  CondMove(chosen, {chosen.y_minus_x, chosen.y_plus_x, chosen.z, Fe25519Neg(chosen.t2d)}, negative);
  return chosen;
}

using Digits = std::array<int8_t, 64>;

// The scalar is the sum of digits[i] · 16^i, each from -8 to 8.
Digits SignedDigits(const uint8_t* scalar) {
  Digits digits;
  int carry = 0;
  for (int i = 0; i < 64; ++i) {
    const int digit = (scalar[i / 2] >> (i % 2 * 4) & 15) + carry;
    // Digits from 8 up borrow from the next: 9 becomes -7 with carry 1, while 7 stays. The last
    // digit keeps its carry and stays within 8 only if the scalar is below 2^255.
    carry = i < 63 ? (digit + 8) >> 4 : 0;
    digits[i] = static_cast<int8_t>(digit - carry * 16);
  }
  return digits;
}

using SlidingWindows = std::array<int8_t, 256>;

// The scalar is the sum of windows[i] · 2^i; those that aren't zero are odd, at most 15 and far apart.
SlidingWindows Sc25519Recode(const uint8_t* scalar) {
  SlidingWindows windows;
  for (int i = 0; i < 256; ++i) windows[i] = scalar[i / 8] >> (i % 8) & 1;
  // Gathers the bits above position i into one odd window. For 15 the bits add up as 1, 3, 7, 15,
  // leaving a single window.
  for (int i = 0; i < 256; ++i) {
    if (windows[i] == 0) continue;
    for (int b = 1; b <= 6 && i + b < 256; ++b) {
      if (windows[i + b] == 0) continue;
      const int shifted = windows[i + b] << b;
      if (windows[i] + shifted <= 15) {
        windows[i] = static_cast<int8_t>(windows[i] + shifted);
        windows[i + b] = 0;
      } else if (windows[i] - shifted >= -15) {
        // Taking the bit away instead of adding it must be made good by a carry further up. For 31
        // the window 15 meets 16 and becomes -1; position 4 is cleared and 5 set, and 32 - 1 = 31.
        windows[i] = static_cast<int8_t>(windows[i] - shifted);
        int k = i + b;
        for (; k < 256 && windows[k] != 0; ++k) windows[k] = 0;
        if (k < 256) windows[k] = 1;
      } else {
        break;
      }
    }
  }
  return windows;
}

Ge25519Completed AddWindow(const Ge25519Completed& sum, const Multiples& odd, int window) {
  if (window == 0) return sum;
  const Ge25519Extended p = Ge25519CompletedToExtended(sum);
  // Windows are odd, so 5 and -5 both find 5 times the point at index 2.
  return window > 0 ? Ge25519Add(p, odd[window / 2]) : Ge25519Sub(p, odd[-window / 2]);
}

}  // namespace

// The result has two denominators, x = X/Z and y = Y/T. With the neutral q and z = 1, a - b is 2x,
// a + b is 2y and both denominators are 2.
Ge25519Completed Ge25519Add(const Ge25519Extended& p, const Ge25519Cached& q) {
  const Fe25519 a = Fe25519Mul(Fe25519Add(p.y, p.x), q.y_plus_x);
  const Fe25519 b = Fe25519Mul(Fe25519Sub(p.y, p.x), q.y_minus_x);
  const Fe25519 c = Fe25519Mul(p.t, q.t2d);
  const Fe25519 z = Fe25519Mul(p.z, q.z);
  const Fe25519 d = Fe25519Add(z, z);
  return {Fe25519Sub(a, b), Fe25519Add(a, b), Fe25519Add(d, c), Fe25519Sub(d, c)};
}

Ge25519Completed Ge25519Sub(const Ge25519Extended& p, const Ge25519Cached& q) {
  return Ge25519Add(p, {q.y_minus_x, q.y_plus_x, q.z, Fe25519Neg(q.t2d)});
}

Ge25519Completed Ge25519DoubleProjective(const Ge25519Projective& p) {
  const Fe25519 xx = Fe25519Square(p.x);
  const Fe25519 yy = Fe25519Square(p.y);
  const Fe25519 zz = Fe25519Square(p.z);
  const Fe25519 sum = Fe25519Add(yy, xx);
  // In the last term yy is subtracted at the end, as it is carried. Subtracting the finished yy -
  // xx could exceed the bias in Fe25519Sub.
  return {Fe25519Sub(Fe25519Square(Fe25519Add(p.x, p.y)), sum), sum, Fe25519Sub(yy, xx),
          Fe25519Sub(Fe25519Add(Fe25519Add(zz, zz), xx), yy)};
}

// Brings both coordinates over the common denominator z·t.
Ge25519Projective Ge25519CompletedToProjective(const Ge25519Completed& p) {
  return {Fe25519Mul(p.x, p.t), Fe25519Mul(p.y, p.z), Fe25519Mul(p.z, p.t)};
}

Ge25519Extended Ge25519CompletedToExtended(const Ge25519Completed& p) {
  return {Fe25519Mul(p.x, p.t), Fe25519Mul(p.y, p.z), Fe25519Mul(p.z, p.t), Fe25519Mul(p.x, p.y)};
}

Ge25519Projective Ge25519ExtendedToProjective(const Ge25519Extended& p) {
  return {p.x, p.y, p.z};
}

Ge25519Cached Ge25519ExtendedToCached(const Ge25519Extended& p) {
  // Work that depends on one point alone is done here once, so a table entry spares it in each
  // addition.
  return {Fe25519Add(p.y, p.x), Fe25519Sub(p.y, p.x), p.z, Fe25519Mul(p.t, k2D)};
}

Ge25519Extended Ge25519ScalarMultBase(const uint8_t* scalar) {
  const Digits digits = SignedDigits(scalar);
  const BaseTables& base = Base();
  const auto add_every_second = [&](Ge25519Extended sum, int first) {
    for (int i = first; i < 64; i += 2)
      sum = Ge25519CompletedToExtended(Ge25519Add(sum, Select(base.rows[i / 2], digits[i])));
    return sum;
  };
  // Each row serves two digits: the odd ones are added first and raised by sixteen, then the even
  // ones follow. Only four doublings are needed, and zero digits cost an addition like others.
  return add_every_second(SixteenTimes(add_every_second(kGe25519Neutral, 1)), 0);
}

Ge25519Projective Ge25519DoubleScalarMultVartime(const uint8_t* a, const Ge25519Extended& p,
                                                 const uint8_t* b) {
  const SlidingWindows a_windows = Sc25519Recode(a);
  const SlidingWindows b_windows = Sc25519Recode(b);
  const Multiples odd = OddMultiples(p);
  // Leading positions where both scalars are zero are skipped; if both scalars are 0, the loop
  // doesn't run and the neutral point is returned.
  int i = 255;
  while (i >= 0 && a_windows[i] == 0 && b_windows[i] == 0) --i;
  Ge25519Projective sum = Ge25519ExtendedToProjective(kGe25519Neutral);
  for (; i >= 0; --i) {
    // One doubling for each position serves both scalars.
    Ge25519Completed next = Ge25519DoubleProjective(sum);
    next = AddWindow(next, odd, a_windows[i]);
    next = AddWindow(next, Base().odd, b_windows[i]);
    sum = Ge25519CompletedToProjective(next);
  }
  return sum;
}

bool Ge25519FromBytes(Ge25519Extended* out, const uint8_t* bytes) {
  const Fe25519 y = Fe25519FromBytes(bytes);
  // x² = u / v, and u·v³·(u·v⁷)^((p-5)/8) is its root, or that root times √-1.
  const Fe25519 yy = Fe25519Square(y);
  const Fe25519 u = Fe25519Sub(yy, kFe25519One);
  const Fe25519 v = Fe25519Add(Fe25519Mul(yy, kD), kFe25519One);
  const Fe25519 v3 = Fe25519Mul(Fe25519Square(v), v);
  const Fe25519 uv7 = Fe25519Mul(Fe25519Mul(Fe25519Square(v3), v), u);
  Fe25519 x = Fe25519Mul(Fe25519Mul(v3, u), Fe25519Pow22523(uv7));
  const Fe25519 vxx = Fe25519Mul(Fe25519Square(x), v);
  // Multiplying by one only carries u, whose limbs come from a Sub and may be too large to
  // subtract again.
  const Fe25519 u_carried = Fe25519Mul(u, kFe25519One);
  if (Fe25519IsNonZero(Fe25519Sub(vxx, u_carried))) {
    // If v·x² is -u, a factor √-1 turns the sign of x² and mends the root. If it is neither u nor
    // -u, there is no root and *out stays as it was.
    if (Fe25519IsNonZero(Fe25519Add(vxx, u_carried))) return false;
    x = Fe25519Mul(x, kSqrtMinus1);
  }
  const bool sign = bytes[31] >> 7 != 0;
  // Negates when the sign already agrees, so *out is the negative of the point the bytes spell.
  if (Fe25519IsNegative(x) == sign) x = Fe25519Neg(x);
  *out = {x, y, kFe25519One, Fe25519Mul(x, y)};
  return true;
}

void Ge25519ToBytes(uint8_t* out, const Ge25519Projective& p) {
  const Fe25519 inverse = Fe25519Invert(p.z);
  Fe25519ToBytes(out, Fe25519Mul(p.y, inverse));
  // The number is below 2^255, so the top bit is still 0 and the xor sets it.
  if (Fe25519IsNegative(Fe25519Mul(p.x, inverse))) out[31] ^= 0x80;
}

Fe25519 Ge25519MontgomeryU(const Ge25519Extended& p) {
  // u = (1 + y) / (1 - y) with z multiplied in. For the neutral point the divisor is 0, its
  // inverse is 0, and u becomes 0.
  return Fe25519Mul(Fe25519Add(p.z, p.y), Fe25519Invert(Fe25519Sub(p.z, p.y)));
}

}  // namespace tarn::pubkey
