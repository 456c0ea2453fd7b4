/*
 * Computes with polynomials over GF(2) kept in fixed arrays of words. Multiply builds a
 * double-length product and folds it back below the degree; squaring, roots and quadratic
 * equations rest on it, while Divide needs only shifts and additions. Elements must already be
 * below the field's degree, because FromBytes does not reduce them.
 */
#include "netlib/pubkey/ec/binary_field.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace tarn::pubkey {

namespace {

constexpr size_t kWords = BinaryElement::kWords;

struct Product {
  std::array<Word, 2 * kWords> words = {};

  // words ^= a << shift
  void AddShifted(const BinaryElement& a, size_t whole_words, int bits) {
    Word carried = 0;
    for (size_t i = 0; i < kWords; ++i) {
      words[whole_words + i] ^= a.words[i] << bits | carried;
      // Shifting a word by its full width is undefined in C++, so a shift of 0 bits has its own
      // case.
      carried = bits == 0 ? 0 : a.words[i] >> (kWordBits - bits);
    }
    words[whole_words + kWords] ^= carried;
  }
};

BinaryElement ShiftRight(BinaryElement a) {
  for (size_t i = 0; i < kWords; ++i)
    a.words[i] = a.words[i] >> 1 | (i + 1 < kWords ? a.words[i + 1] << 63 : 0);
  return a;
}

}  // namespace

BinaryElement BinaryElement::FromBytes(ByteView bytes) {
  BinaryElement element;
  const size_t length = std::min(bytes.size(), size_t{kBits / 8});
  // Counted from the end of the input, byte 9 lands in word 1 at bit 8.
  for (size_t i = 0; i < length; ++i)
    element.words[i / sizeof(Word)] |= Word{bytes[bytes.size() - 1 - i]} << i % sizeof(Word) * 8;
  return element;
}

void BinaryElement::ToBytes(uint8_t* bytes, int length) const {
  for (int i = 0; i < length; ++i)
    bytes[length - 1 - i] =
        i < kBits / 8 ? static_cast<uint8_t>(words[static_cast<size_t>(i) / sizeof(Word)] >> i % 8 * 8) : 0;
}

int BinaryElement::BitLength() const {
  for (int i = kWords; i-- > 0;)
    if (const Word word = words[static_cast<size_t>(i)]) return i * kWordBits + std::bit_width(word);
  return 0;
}

BinaryField::BinaryField(ByteView polynomial)
    : polynomial_(BinaryElement::FromBytes(polynomial)), degree_(polynomial_.BitLength() - 1) {
  // For x ^ 4 + x + 1 the degree is 4 and the lower terms are 0 and 1.
  for (int i = 0; i < degree_; ++i)
    if (polynomial_.Bit(i)) lower_terms_.push_back(i);
}

BinaryElement BinaryField::Multiply(const BinaryElement& a, const BinaryElement& b) const {
  Product product;
  // The inner loop runs once for each set bit of b, as rest &= rest - 1 clears the lowest one.
  for (size_t i = 0; i < kWords; ++i)
    for (Word rest = b.words[i]; rest != 0; rest &= rest - 1)
      product.AddShifted(a, i, std::countr_zero(rest));

  auto flip = [&](int index) {
    product.words[static_cast<size_t>(index / kWordBits)] ^= Word{1} << index % kWordBits;
  };
  // Goes downwards because folding a bit can set lower ones that still need folding. With x ^ 4 +
  // x + 1, bit 6 is cleared and bits 2 and 3 are flipped.
  for (int i = 2 * degree_; i >= degree_; --i) {
    if ((product.words[static_cast<size_t>(i / kWordBits)] >> i % kWordBits & 1) == 0) continue;
    flip(i);
    for (const int term : lower_terms_) flip(i - degree_ + term);
  }
  BinaryElement result;
  std::copy_n(product.words.begin(), kWords, result.words.begin());
  return result;
}

BinaryElement BinaryField::DivideByX(const BinaryElement& a) const {
  // The polynomial's constant term makes an odd value even, and adding the polynomial changes
  // nothing modulo itself, so the shift divides exactly.
  return ShiftRight(a.Bit(0) ? a + polynomial_ : a);
}

// Euclid's algorithm in bits: u = first * b / a and v = second * b / a hold throughout.
BinaryElement BinaryField::Divide(const BinaryElement& a, const BinaryElement& b) const {
  BinaryElement u = b, v = polynomial_, first = a, second;
  // Ends at u = 1, where first is a / b. A zero b would skip the loop and return a, so callers
  // must rule it out.
  while (u.BitLength() > 1) {
    if (!u.Bit(0)) {
      u = ShiftRight(u);
      first = DivideByX(first);
      continue;
    }
    // The swap keeps u the longer one. Both are odd here, so their sum is even and the next pass
    // can halve it.
    if (u.BitLength() < v.BitLength()) {
      std::swap(u, v);
      std::swap(first, second);
    }
    u = u + v;
    first = first + second;
  }
  return first;
}

BinaryElement BinaryField::SquareRoot(BinaryElement a) const {
  // Squaring as many times as the degree gives a back, so one squaring fewer gives its root.
  for (int i = 1; i < degree_; ++i) a = Square(a);
  return a;
}

// IEEE 1363, A.4.7. It works with any element of trace 1, and one of the powers of x is such.
bool BinaryField::SolveQuadratic(const BinaryElement& a, BinaryElement* z) const {
  for (int power = 0; power < degree_; ++power) {
    BinaryElement trace_one, root, trace = a;
    trace_one.FlipBit(power);
    for (int i = 1; i < degree_; ++i) {
      const BinaryElement square = Square(trace);
      root = Square(root) + Multiply(square, trace_one);
      trace = square + a;
    }
    // This is the sum of a ^ (2 ^ i) for i below the degree. It does not depend on the power
    // tried, and a solution exists only when it is zero.
    if (!trace.IsZero()) return false;
    if (Square(root) + root == a) {
      *z = root;
      return true;
    }
  }
  return false;
}

}  // namespace tarn::pubkey
