// The field GF(2^m): polynomials over GF(2) modulo one of degree m. A word's lowest bit belongs to the lowest
// power of x, as everywhere; adding is XOR.
//
//   const BinaryField field(curve.p);
//   const BinaryElement z = field.Multiply(x, field.Invert(y));
//
// Not constant in time.
#pragma once

#include <array>
#include <vector>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/pubkey/bignum/words.h"

namespace tarn::pubkey {

struct BinaryElement {
  static constexpr int kWords = 9;
  static constexpr int kBits = kWords * kWordBits;

  std::array<Word, kWords> words = {};

  static BinaryElement One() { return {{1}}; }
  static BinaryElement FromBytes(
      ByteView bytes);  // the most significant one first; more than kBits are cut off
  void ToBytes(uint8_t* bytes, int length) const;

  bool Bit(int index) const { return words[static_cast<size_t>(index / kWordBits)] >> index % kWordBits & 1; }
  void FlipBit(int index) { words[static_cast<size_t>(index / kWordBits)] ^= Word{1} << index % kWordBits; }
  bool IsZero() const { return *this == BinaryElement(); }
  int BitLength() const;

  friend BinaryElement operator+(BinaryElement a, const BinaryElement& b) {
    for (size_t i = 0; i < kWords; ++i) a.words[i] ^= b.words[i];
    return a;
  }
  friend bool operator==(const BinaryElement&, const BinaryElement&) = default;
};

class BinaryField {
 public:
  // The polynomial has a constant term and a degree between 1 and kBits - 1.
  explicit BinaryField(ByteView polynomial);

  int Degree() const { return degree_; }
  BinaryElement Multiply(const BinaryElement& a, const BinaryElement& b) const;
  BinaryElement Square(const BinaryElement& a) const { return Multiply(a, a); }
  BinaryElement Divide(const BinaryElement& a, const BinaryElement& b) const;  // b is not zero
  BinaryElement Invert(const BinaryElement& a) const { return Divide(BinaryElement::One(), a); }
  BinaryElement SquareRoot(BinaryElement a) const;
  // z with z * z + z = a, the other one being z + 1. False when there is none.
  [[nodiscard]] bool SolveQuadratic(const BinaryElement& a, BinaryElement* z) const;

 private:
  BinaryElement DivideByX(const BinaryElement& a) const;

  BinaryElement polynomial_;
  int degree_;
  std::vector<int> lower_terms_;  // its exponents below the degree
};

}  // namespace tarn::pubkey
