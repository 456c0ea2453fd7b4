// Arithmetic modulo an odd number of N words: the prime of a curve's field, or the order of its group.
//
//   const EcField<4> field(p);
//   const EcElement<4> x = field.FromNumber(number);
//   const EcElement<4> y = field.Mul(x, field.Inverse(x));
//
// Elements are kept as x · 2^(64N) mod m (Montgomery), which only FromNumber and ToNumber convert. Times depend on
// the modulus and on exponents, never on elements.
#pragma once

#include "netlib/pubkey/ec/montgomery_multiplier.h"

namespace tarn::pubkey {

template <int N>
struct EcElement {
  FixedNumber<N> residue;  // always below the modulus, so equal elements are equal here

  friend bool operator==(const EcElement&, const EcElement&) = default;
};

template <int N>
class EcField {
 public:
  using Number = FixedNumber<N>;
  using Element = EcElement<N>;

  explicit EcField(const Number& modulus) : multiplier_(modulus) {
    Element power{{{1}}};
    for (int i = 0; i < 64 * N; ++i) power = Add(power, power);
    one_ = power;
    for (int i = 0; i < 64 * N; ++i) power = Add(power, power);
    radix_ = power;
  }

  const Number& Modulus() const { return multiplier_.Modulus(); }
  const Element& One() const { return one_; }

  // Of any number, also one above the modulus.
  Element FromNumber(const Number& number) const { return {multiplier_.Multiply(number, radix_.residue)}; }
  Number ToNumber(const Element& a) const { return multiplier_.Multiply(a.residue, Number{{1}}); }

  // Of a number of any length whose least significant byte comes first.
  Element FromLittleEndian(ByteView bytes) const {
    Element sum{};
    for (size_t end = bytes.size(); end > 0;) {
      const size_t begin = (end - 1) / Number::kBytes * Number::kBytes;
      Number chunk;
      for (size_t i = begin; i < end; ++i)
        chunk.words[(i - begin) / 8] |= uint64_t{bytes[i]} << ((i - begin) % 8 * 8);
      sum = Add(Mul(sum, radix_), FromNumber(chunk));
      end = begin;
    }
    return sum;
  }

  Element Add(const Element& a, const Element& b) const {
    Number sum;
    const uint64_t carry = BnAdd(a.residue, b.residue, &sum);
    return {multiplier_.ReduceOnce(sum, carry)};
  }

  Element Sub(const Element& a, const Element& b) const {
    Number difference, wrapped;
    const uint64_t borrow = BnSub(a.residue, b.residue, &difference);
    BnAdd(difference, Modulus(), &wrapped);
    return {BnSelect(difference, wrapped, 0 - borrow)};
  }

  Element Halve(const Element& a) const {
    Number even;
    uint64_t carry = BnAdd(a.residue, Modulus(), &even);
    const uint64_t odd = 0 - (a.residue.words[0] & 1);
    even = BnSelect(a.residue, even, odd);
    carry &= odd;
    for (int i = 0; i < N; ++i) {
      const uint64_t above = i + 1 < N ? even.words[i + 1] : carry;
      even.words[i] = even.words[i] >> 1 | above << 63;
    }
    return {even};
  }

  Element Neg(const Element& a) const { return Sub(Element{}, a); }
  Element Mul(const Element& a, const Element& b) const {
    return {multiplier_.Multiply(a.residue, b.residue)};
  }
  Element Square(const Element& a) const { return Mul(a, a); }

  Element Pow(const Element& a, const Number& exponent) const {
    Element power = one_;
    for (int i = 64 * N - 1; i >= 0; --i) {
      power = Square(power);
      if (BnBits(exponent, i, 1) != 0) power = Mul(power, a);
    }
    return power;
  }

  // For a prime modulus; of zero it is zero.
  Element Inverse(const Element& a) const { return Pow(a, ModulusMinus(2)); }

  // A square root modulo a prime that is 3 modulo 4 or 5 modulo 8; false when there is none.
  [[nodiscard]] bool Sqrt(const Element& a, Element* root) const {
    Element candidate;
    if (Modulus().words[0] % 4 == 3) {
      Number exponent = ModulusMinus(3);  // (p + 1) / 4 = (p - 3) / 4 + 1
      BnShiftRight(&exponent, 2);
      candidate = Mul(Pow(a, exponent), a);
    } else {
      Number exponent = ModulusMinus(5);
      BnShiftRight(&exponent, 3);
      const Element twice = Add(a, a);
      const Element g = Pow(twice, exponent);
      const Element i = Mul(twice, Square(g));
      candidate = Mul(Mul(a, g), Sub(i, one_));
    }
    if (Square(candidate) != a) return false;
    *root = candidate;
    return true;
  }

 private:
  Number ModulusMinus(uint64_t small) const {
    Number difference;
    BnSub(Modulus(), Number{{small}}, &difference);
    return difference;
  }

  MontgomeryMultiplier<N> multiplier_;
  Element one_;
  Element radix_;  // 2^(64N) itself as an element
};

}  // namespace tarn::pubkey
