// Arithmetic modulo an odd number of N words: the prime of a curve's field, or the order of its group.
//
//   const EcField<4> field(p);
//   const EcElement<4> x = field.FromNumber(number);
//   const EcElement<4> y = field.Mul(x, field.Inverse(x));
//
// Elements are kept as x · 2^(64N) mod m (Montgomery), which only FromNumber and ToNumber convert. Times depend on
// the modulus and on exponents, never on elements.
#pragma once

#include "netlib/pubkey/ec/fixed_number.h"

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

  explicit EcField(const Number& modulus)
      : modulus_(modulus), negative_inverse_(MontgomeryInverse(modulus.words[0])) {
    Element power{{{1}}};
    for (int i = 0; i < 64 * N; ++i) power = Add(power, power);
    one_ = power;
    for (int i = 0; i < 64 * N; ++i) power = Add(power, power);
    radix_ = power;
  }

  const Number& Modulus() const { return modulus_; }
  const Element& One() const { return one_; }

  // Of any number, also one above the modulus.
  Element FromNumber(const Number& number) const { return {MontMul(number, radix_.residue)}; }
  Number ToNumber(const Element& a) const { return MontMul(a.residue, Number{{1}}); }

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
    return {ReduceOnce(sum, carry)};
  }

  Element Sub(const Element& a, const Element& b) const {
    Number difference, wrapped;
    const uint64_t borrow = BnSub(a.residue, b.residue, &difference);
    BnAdd(difference, modulus_, &wrapped);
    return {BnSelect(difference, wrapped, 0 - borrow)};
  }

  Element Neg(const Element& a) const { return Sub(Element{}, a); }
  Element Mul(const Element& a, const Element& b) const { return {MontMul(a.residue, b.residue)}; }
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
    if (modulus_.words[0] % 4 == 3) {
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
    BnSub(modulus_, Number{{small}}, &difference);
    return difference;
  }

  // The sum of two numbers, of which at most the second is not below the modulus, less the modulus if that fits.
  Number ReduceOnce(const Number& a, uint64_t carry) const {
    Number reduced;
    const uint64_t borrow = BnSub(a, modulus_, &reduced);
    return BnSelect(reduced, a, 0 - (borrow & (carry ^ 1)));
  }

  // a · b / 2^(64N); one of the two must be below the modulus. Out of line, since a curve's formulas would
  // otherwise outgrow the processor's cache.
  [[gnu::noinline]] Number MontMul(const Number& a, const Number& b) const {
    uint64_t sum[N + 1] = {};
#pragma GCC unroll 9
    for (int i = 0; i < N; ++i) {
      uint64_t carry = 0;
#pragma GCC unroll 9
      for (int j = 0; j < N; ++j) sum[j] = MulAdd(a.words[i], b.words[j], sum[j], &carry);
      const uint64_t top = __builtin_add_overflow(sum[N], carry, &sum[N]);

      // A multiple of the modulus makes the lowest word zero, which then goes.
      const uint64_t q = sum[0] * negative_inverse_;
      carry = 0;
      MulAdd(q, modulus_.words[0], sum[0], &carry);
#pragma GCC unroll 9
      for (int j = 1; j < N; ++j) sum[j - 1] = MulAdd(q, modulus_.words[j], sum[j], &carry);
      sum[N] = top + __builtin_add_overflow(sum[N], carry, &sum[N - 1]);
    }
    Number result;
    for (int i = 0; i < N; ++i) result.words[i] = sum[i];
    return ReduceOnce(result, sum[N]);
  }

  static uint64_t MulAdd(uint64_t a, uint64_t b, uint64_t c, uint64_t* carry) {
    const DoubleWord word = DoubleWord{a} * b + c + *carry;
    *carry = static_cast<uint64_t>(word >> 64);
    return static_cast<uint64_t>(word);
  }

  Number modulus_;
  uint64_t negative_inverse_;  // -1 / m modulo 2^64
  Element one_;
  Element radix_;  // 2^(64N) itself as an element
};

}  // namespace tarn::pubkey
