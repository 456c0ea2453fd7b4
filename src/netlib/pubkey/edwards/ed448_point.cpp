/*
 * Does the point arithmetic of the curve and puts inversions off until a point becomes bytes or a
 * Montgomery number. Both scalar multiplications cut their scalars into 112 digits and add table
 * entries with Ed448Add. The multiples of the base point sit in one table that the first caller
 * builds, while those of another point are made on each call. Ed448ScalarMultBase reads whole
 * rows, so a secret digit doesn't show in the addresses; the Vartime function indexes with the
 * digit itself.
 */
#include "netlib/pubkey/edwards/ed448_point.h"

#include <array>

namespace tarn::pubkey {

namespace {

// The curve's d is -39081. Fe448MulSmall takes only a positive factor, so Ed448Add has plus and
// minus exchanged in f and g.
constexpr uint32_t kMinusD = 39081;

constexpr Fe448 kBaseX = {{0x26a82bc70cc05e, 0x80e18b00938e26, 0xf72ab66511433b, 0xa3d3a46412ae1a,
                           0x0f1767ea6de324, 0x36da9e14657047, 0xed221d15a622bf, 0x4f1970c66bed0d}};
constexpr Fe448 kBaseY = {{0x08795bf230fa14, 0x132c4ed7c8ad98, 0x1ce67c39c4fdbd, 0x05a0c2d73ad3ff,
                           0xa3984087789c1e, 0xc7624bea73736c, 0x248876203756c9, 0x693f46716eb6bc}};
// Lowest word first. The top word has 62 bits, so a scalar below the order has at most 446 and
// fits the 112 digits.
constexpr Sc448 kOrder = {{0x2378c292ab5844f3, 0x216cc2728dc58f55, 0xc44edb49aed63690, 0xffffffff7cca23e9,
                           0xffffffffffffffff, 0xffffffffffffffff, 0x3fffffffffffffff}};

constexpr int kDigits = 112;  // of four bits each
using Multiples = std::array<Ed448Point, 16>;

Multiples MultiplesOf(const Ed448Point& p) {
  Multiples multiples = {kEd448Neutral};
  // The first round adds p to the neutral point and the second adds p to itself; Ed448Add needs no
  // special case for either.
  for (size_t i = 1; i < multiples.size(); ++i) multiples[i] = Ed448Add(multiples[i - 1], p);
  return multiples;
}

Ed448Point SixteenTimes(Ed448Point p) {
  for (int i = 0; i < 4; ++i) p = Ed448Double(p);
  return p;
}

using BaseTable = std::array<Multiples, kDigits / 2>;  // row i holds 0 to 15 times 256^i · base

const BaseTable& Base() {
  static const BaseTable table = [] {
    BaseTable rows;
    Ed448Point p = {kBaseX, kBaseY, kFe448One, Fe448Mul(kBaseX, kBaseY)};
    for (Multiples& row : rows) {
      row = MultiplesOf(p);
      // A row serves two digits, so the next one starts from 256 times this point.
      p = SixteenTimes(SixteenTimes(p));
    }
    return rows;
  }();
  return table;
}

// Reads every entry, whatever the digit is.
Ed448Point Select(const Multiples& multiples, uint64_t digit) {
  Ed448Point chosen = multiples[0];
  for (uint64_t i = 1; i < multiples.size(); ++i) {
    // 1 only when digit equals i: the xor is 0 and subtracting 1 wraps to all ones. Digit 5 with i
    // = 4 gives 1 - 1 = 0, so nothing moves. Digit 0 matches no round and keeps the neutral point.
    const uint64_t equal = ((digit ^ i) - 1) >> 63;
    Fe448CondMove(chosen.x, multiples[i].x, equal);
    Fe448CondMove(chosen.y, multiples[i].y, equal);
    Fe448CondMove(chosen.z, multiples[i].z, equal);
    Fe448CondMove(chosen.t, multiples[i].t, equal);
  }
  return chosen;
}

uint64_t Digit(const Sc448& scalar, int i) {
  return BnBits(scalar, 4 * i, 4);
}

}  // namespace

const EcField<7>& Ed448Order() {
  static const EcField<7> order(kOrder);
  return order;
}

// Adding the neutral point (0, 1, 1, 0) to (x, y, 1, xy) gives e = x, f = g = 1 and h = y, which
// is the same point again.
Ed448Point Ed448Add(const Ed448Point& p, const Ed448Point& q) {
  const Fe448 a = Fe448Mul(p.x, q.x);
  const Fe448 b = Fe448Mul(p.y, q.y);
  const Fe448 c = Fe448MulSmall(Fe448Mul(p.t, q.t), kMinusD);
  const Fe448 d = Fe448Mul(p.z, q.z);
  const Fe448 e = Fe448Sub(Fe448Sub(Fe448Mul(Fe448Add(p.x, p.y), Fe448Add(q.x, q.y)), a), b);
  const Fe448 f = Fe448Add(d, c);
  const Fe448 g = Fe448Sub(d, c);
  const Fe448 h = Fe448Sub(b, a);
  return {Fe448Mul(e, f), Fe448Mul(g, h), Fe448Mul(f, g), Fe448Mul(e, h)};
}

// Reads no t, but still fills it in, because Ed448Add needs it.
Ed448Point Ed448Double(const Ed448Point& p) {
  const Fe448 a = Fe448Square(p.x);
  const Fe448 b = Fe448Square(p.y);
  const Fe448 zz = Fe448Square(p.z);
  const Fe448 g = Fe448Add(a, b);
  const Fe448 e = Fe448Sub(Fe448Square(Fe448Add(p.x, p.y)), g);
  const Fe448 f = Fe448Sub(g, Fe448Add(zz, zz));
  const Fe448 h = Fe448Sub(a, b);
  return {Fe448Mul(e, f), Fe448Mul(g, h), Fe448Mul(f, g), Fe448Mul(e, h)};
}

Ed448Point Ed448Neg(const Ed448Point& p) {
  return {Fe448Neg(p.x), p.y, p.z, Fe448Neg(p.t)};
}

// Multiplies crosswise instead of dividing by z, so (x, y, 1) equals (2x, 2y, 2).
bool Ed448PointEqual(const Ed448Point& p, const Ed448Point& q) {
  return Fe448Equal(Fe448Mul(p.x, q.z), Fe448Mul(q.x, p.z)) &&
         Fe448Equal(Fe448Mul(p.y, q.z), Fe448Mul(q.y, p.z));
}

Ed448Point Ed448ScalarMultBase(const Sc448& scalar) {
  const BaseTable& base = Base();
  const auto add_every_second = [&](Ed448Point sum, int first) {
    for (int i = first; i < kDigits; i += 2) sum = Ed448Add(sum, Select(base[i / 2], Digit(scalar, i)));
    return sum;
  };
  // Odd digits go first, since digit i is worth 16 · 256^(i/2) there. For 0x1234 they give 3 +
  // 1·256 = 259, times sixteen 4144; the even ones add 4 + 2·256 = 516, together 0x1234.
  return add_every_second(SixteenTimes(add_every_second(kEd448Neutral, 1)), 0);
}

Ed448Point Ed448DoubleScalarMultVartime(const Sc448& a, const Ed448Point& p, const Sc448& b) {
  const Multiples multiples = MultiplesOf(p);
  const Multiples& base = Base()[0];
  Ed448Point sum = kEd448Neutral;
  // Both scalars share the doublings, from the highest digit down.
  for (int i = kDigits - 1; i >= 0; --i) {
    sum = Ed448Add(Ed448Add(SixteenTimes(sum), multiples[Digit(a, i)]), base[Digit(b, i)]);
  }
  return sum;
}

bool Ed448PointFromBytes(Ed448Point* out, const uint8_t* bytes) {
  Fe448 y;
  if (!Fe448FromBytes(&y, bytes)) return false;
  // x² = u / v, and its root is u·(u·v)^((p-3)/4), if there is one.
  const Fe448 yy = Fe448Square(y);
  const Fe448 u = Fe448Sub(kFe448One, yy);
  const Fe448 v = Fe448Add(kFe448One, Fe448MulSmall(yy, kMinusD));
  Fe448 x = Fe448Mul(u, Fe448InvSqrt(Fe448Mul(u, v)));
  // The power yields some number even when u / v has no root, so only this test tells.
  if (!Fe448Equal(Fe448Mul(Fe448Square(x), v), u)) return false;
  const bool sign = bytes[Fe448::kBytes] >> 7 != 0;
  // The prime is odd, so of x and its negative, when not zero, exactly one has the low bit set.
  if (Fe448LowBit(x) != sign) x = Fe448Neg(x);
  *out = {x, y, kFe448One, Fe448Mul(x, y)};
  return true;
}

void Ed448PointToBytes(uint8_t* out, const Ed448Point& p) {
  const Fe448 inverse = Fe448Invert(p.z);
  Fe448ToBytes(out, Fe448Mul(p.y, inverse));
  out[Fe448::kBytes] = Fe448LowBit(Fe448Mul(p.x, inverse)) ? 0x80 : 0;
}

Fe448 Ed448MontgomeryU(const Ed448Point& p) {
  // Y/X needs no z, which cancels out. For x = 0 the inverse is 0, and so is the result.
  return Fe448Square(Fe448Mul(p.y, Fe448Invert(p.x)));
}

}  // namespace tarn::pubkey
