// Points of a curve y² = x³ + a·x + b over a prime field, in projective coordinates: x = X/Z, y = Y/Z.
//
// On a curve of odd order, which all of ours have, the formulas of Renes, Costello and Batina (2016) add any two
// points, be they equal, opposite or at infinity. So there are no special cases, and no branch depends on a scalar.
#pragma once

#include <array>

#include "netlib/pubkey/ec/field.h"

namespace tarn::pubkey {

template <int N>
struct EcPoint {
  EcElement<N> x, y, z;  // z is 0 at infinity only
};

template <int N>
class EcGroup {
 public:
  using Element = EcElement<N>;
  using Point = EcPoint<N>;
  // Scalars are taken in windows of five bits, each of which stands for a digit from -16 to 16.
  static constexpr int kWindowBits = 5;
  using Multiples = std::array<Point, 17>;  // 0 to 16 times a point

  EcGroup(const EcField<N>& field, const Element& a, const Element& b)
      : field_(field), a_(a), three_b_(Three(b)), a_kind_(KindOf(a)) {}

  Point Infinity() const { return {{}, field_.One(), {}}; }

  Point Add(const Point& p, const Point& q) const {
    const Element xx = Mul(p.x, q.x), yy = Mul(p.y, q.y), zz = Mul(p.z, q.z);
    const Element xy = Sub(Mul(Add(p.x, p.y), Add(q.x, q.y)), Add(xx, yy));  // X₁Y₂ + X₂Y₁
    const Element xz = Sub(Mul(Add(p.x, p.z), Add(q.x, q.z)), Add(xx, zz));
    const Element yz = Sub(Mul(Add(p.y, p.z), Add(q.y, q.z)), Add(yy, zz));
    const Terms terms = TermsOf(xx, yy, zz, xz);
    return {Sub(Mul(xy, terms.minus), Mul(yz, terms.t)),
            Add(Mul(terms.plus, terms.minus), Mul(terms.w, terms.t)),
            Add(Mul(yz, terms.plus), Mul(xy, terms.w))};
  }

  // 32 times the point. Doublings in a row are cheaper in Jacobian coordinates: x = X/Z², y = Y/Z³.
  Point NextWindow(const Point& p) const {
    Element x = Mul(p.x, p.z), y = Mul(p.y, field_.Square(p.z)), z = p.z;
    for (int i = 0; i < kWindowBits; ++i) {
      const Element slope = Slope(x, field_.Square(z));
      const Element y2 = Twice(y), y2_squared = field_.Square(y2);
      const Element t = Mul(y2_squared, x);
      z = Mul(y2, z);
      x = Sub(field_.Square(slope), Twice(t));
      y = Sub(Mul(slope, Sub(t, x)), field_.Halve(field_.Square(y2_squared)));
    }
    // Infinity has lost its y on the way.
    y.residue = BnSelect(y.residue, field_.One().residue, 0 - uint64_t{BnIsZero(z.residue)});
    return {Mul(x, z), y, Mul(field_.Square(z), z)};
  }

  Multiples MultiplesOf(const Point& p) const {
    Multiples multiples = {Infinity()};
    for (size_t i = 1; i < multiples.size(); ++i) multiples[i] = Add(multiples[i - 1], p);
    return multiples;
  }

  // What a window of the scalar stands for. Every entry is read, whatever that is.
  Point Select(const Multiples& multiples, const FixedNumber<N>& scalar, int window) const {
    // With the bit below the window as a carry, its own top bit counts as minus 32 for the next one (Booth, 1951).
    const int position = kWindowBits * window;
    const uint64_t bits =
        window == 0 ? BnBits(scalar, 0, kWindowBits) << 1 : BnBits(scalar, position - 1, kWindowBits + 1);
    const uint64_t negative = 0 - (bits >> kWindowBits);
    const uint64_t digit = ((bits + 1) >> 1) - (negative & (uint64_t{1} << kWindowBits));
    const uint64_t magnitude = (digit ^ negative) - negative;
    Point chosen = multiples[0];
    for (uint64_t i = 1; i < multiples.size(); ++i) {
      const uint64_t mask = 0 - (((magnitude ^ i) - 1) >> 63);
      chosen.x.residue = BnSelect(chosen.x.residue, multiples[i].x.residue, mask);
      chosen.y.residue = BnSelect(chosen.y.residue, multiples[i].y.residue, mask);
      chosen.z.residue = BnSelect(chosen.z.residue, multiples[i].z.residue, mask);
    }
    chosen.y.residue = BnSelect(chosen.y.residue, field_.Neg(chosen.y).residue, negative);
    return chosen;
  }

  Point Multiply(const FixedNumber<N>& scalar, int windows, const Point& p) const {
    const Multiples multiples = MultiplesOf(p);
    Point sum = Infinity();
    for (int i = windows - 1; i >= 0; --i) sum = Add(NextWindow(sum), Select(multiples, scalar, i));
    return sum;
  }

 private:
  enum class Kind { kZero, kMinus3, kAny };

  struct Terms {
    Element minus, plus, w, t;
  };

  Terms TermsOf(const Element& xx, const Element& yy, const Element& zz, const Element& xz) const {
    const Element s = Add(TimesA(xz), Mul(three_b_, zz));
    const Element a_zz = TimesA(zz);
    return {Sub(yy, s), Add(yy, s), Add(Three(xx), a_zz), Add(Mul(three_b_, xz), TimesA(Sub(xx, a_zz)))};
  }

  // 3x² + a·zz²
  Element Slope(const Element& x, const Element& zz) const {
    if (a_kind_ == Kind::kMinus3) return Three(Mul(Add(x, zz), Sub(x, zz)));
    return Add(Three(field_.Square(x)), TimesA(field_.Square(zz)));
  }

  Kind KindOf(const Element& a) const {
    if (a == Element{}) return Kind::kZero;
    return a == field_.Neg(Three(field_.One())) ? Kind::kMinus3 : Kind::kAny;
  }

  Element TimesA(const Element& x) const {
    switch (a_kind_) {
      case Kind::kZero:
        return {};
      case Kind::kMinus3:
        return field_.Neg(Three(x));
      case Kind::kAny:
        break;
    }
    return Mul(a_, x);
  }

  Element Add(const Element& a, const Element& b) const { return field_.Add(a, b); }
  Element Sub(const Element& a, const Element& b) const { return field_.Sub(a, b); }
  Element Mul(const Element& a, const Element& b) const { return field_.Mul(a, b); }
  Element Twice(const Element& a) const { return field_.Add(a, a); }
  Element Three(const Element& a) const { return field_.Add(Twice(a), a); }

  const EcField<N>& field_;
  Element a_, three_b_;
  Kind a_kind_;
};

}  // namespace tarn::pubkey
