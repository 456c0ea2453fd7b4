// The scalar multiplication of X25519 and X448 (RFC 7748, 5), which knows points by their u alone.
#pragma once

#include "netlib/pubkey/edwards/fe25519.h"
#include "netlib/pubkey/edwards/fe448.h"

namespace tarn::pubkey {

struct Curve25519Field {
  using Element = Fe25519;
  // Clamping clears bit 255 and sets bit 254, so the ladder starts at the scalar's highest set
  // bit.
  static constexpr int kTopBit = 254;
  static constexpr Element kOne = kFe25519One;
  static constexpr auto Add = Fe25519Add;
  static constexpr auto Sub = Fe25519Sub;
  static constexpr auto Mul = Fe25519Mul;
  static constexpr auto Square = Fe25519Square;
  static constexpr auto MulConstant = Fe25519Mul121666;
  static constexpr auto Invert = Fe25519Invert;
  static constexpr auto CondSwap = Fe25519CondSwap;
};

struct Curve448Field {
  using Element = Fe448;
  static constexpr int kTopBit = 447;
  static constexpr Element kOne = kFe448One;
  static constexpr auto Add = Fe448Add;
  static constexpr auto Sub = Fe448Sub;
  static constexpr auto Mul = Fe448Mul;
  static constexpr auto Square = Fe448Square;
  // One more than (A - 2) / 4 for this curve's A = 156326, as 121666 is for Curve25519.
  static Element MulConstant(const Element& a) { return Fe448MulSmall(a, 39082); }
  static constexpr auto Invert = Fe448Invert;
  static constexpr auto CondSwap = Fe448CondSwap;
};

// Expects a clamped scalar and reads its bits kTopBit to 0. Through the loop the second point
// minus the first stays the point of `u`, which is why `u` itself is a factor in z3.
template <typename Field>
typename Field::Element MontgomeryLadder(const uint8_t* scalar, const typename Field::Element& u) {
  using Element = typename Field::Element;
  Element x2 = Field::kOne, z2 = {}, x3 = u, z3 = Field::kOne;
  uint64_t swapped = 0;
  for (int i = Field::kTopBit; i >= 0; --i) {
    const uint64_t bit = scalar[i / 8] >> (i % 8) & 1;
    // Swaps are put off and merged: bits 1, 1, 0 give the conditions 1, 0, 1. No branch depends on
    // a scalar bit, and the swap after the loop settles the last one.
    Field::CondSwap(x2, x3, bit ^ swapped);
    Field::CondSwap(z2, z3, bit ^ swapped);
    swapped = bit;

    const Element sum2 = Field::Add(x2, z2), difference2 = Field::Sub(x2, z2);
    const Element aa = Field::Square(sum2), bb = Field::Square(difference2);
    const Element e = Field::Sub(aa, bb);
    const Element da = Field::Mul(Field::Sub(x3, z3), sum2);
    const Element cb = Field::Mul(Field::Add(x3, z3), difference2);
    x3 = Field::Square(Field::Add(da, cb));
    z3 = Field::Mul(u, Field::Square(Field::Sub(da, cb)));
    x2 = Field::Mul(aa, bb);
    // Since aa = bb + e, this equals e · (aa + c · e) with a constant c that is smaller by one.
    z2 = Field::Mul(e, Field::Add(bb, Field::MulConstant(e)));
  }
  Field::CondSwap(x2, x3, swapped);
  Field::CondSwap(z2, z3, swapped);
  return Field::Mul(x2, Field::Invert(z2));
}

}  // namespace tarn::pubkey
