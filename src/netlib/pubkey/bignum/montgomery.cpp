/*
 * Raises numbers to a power modulo an odd number, with a sliding window over the exponent's bits.
 * Power converts the base with Enter, builds a table of its odd powers, squares and multiplies its
 * way down the exponent and converts back with Leave. Multiply, Square and Leave put a
 * double-length value into the shared scratch product_, which Reduce then shrinks to Count()
 * words, so one object can't serve two threads at once.
 */
#include "netlib/pubkey/bignum/montgomery.h"

#include <algorithm>

namespace tarn::pubkey {

namespace {

// Bits of the exponent that one multiplication deals with: a longer exponent pays for a larger table.
int WindowBits(int exponent_bits) {
  constexpr int kLongestExponents[] = {25, 81, 241, 673, 1793};
  // Finds the first limit that is not below the length: 25 bits give a window of 1, 26 bits one of
  // 2, and 2048 bits, past the last limit, one of 6 with a table of 32 powers.
  const auto* longest =
      std::lower_bound(std::begin(kLongestExponents), std::end(kLongestExponents), exponent_bits);
  return 1 + static_cast<int>(longest - std::begin(kLongestExponents));
}

bool BitAt(const LimbArray& number, int index) {
  return number.WordAt(static_cast<size_t>(index / kWordBits)) >> index % kWordBits & 1;
}

// A run of the exponent's bits that begins and ends with a set one.
struct Window {
  int lowest;
  size_t value;

  // The bit at `highest` must be set, or the search for the lowest set bit could run past it. In
  // 10110 with highest 4 and 3 bits, lowest becomes 2 and value 101, which is 5.
  Window(const LimbArray& exponent, int highest, int bits)
      : lowest(std::max(highest - bits + 1, 0)), value(0) {
    while (!BitAt(exponent, lowest)) ++lowest;
    for (int i = highest; i >= lowest; --i) value = value << 1 | BitAt(exponent, i);
  }
};

}  // namespace

Montgomery::Montgomery(const LimbArray& odd_modulus)
    : modulus_(odd_modulus),
      inverse_(MontgomeryInverse(odd_modulus.WordAt(0))),
      product_(2 * odd_modulus.Count()) {}

std::vector<Word> Montgomery::Enter(const LimbArray& value) const {
  LimbArray shifted = value, quotient;
  // Multiplies by 2^(64 * Count()), so that the remainder is the Montgomery form. This is the one
  // real division.
  shifted.ShiftLeft(static_cast<int>(Count()) * kWordBits);
  (void)LimbArray::DivMod(shifted, modulus_, quotient, shifted);
  std::vector<Word> words = shifted.Words();
  // A small remainder may have fewer words, but the word routines read Count() of them.
  words.resize(Count());
  return words;
}

LimbArray Montgomery::Leave(const Word* value) {
  std::copy_n(value, Count(), product_.begin());
  // With the upper half zero, the reduction just divides by 2^(64 * Count()), which undoes Enter.
  std::fill_n(product_.begin() + static_cast<ptrdiff_t>(Count()), Count(), Word{0});
  std::vector<Word> words(Count());
  Reduce(words.data());
  return LimbArray(std::move(words));
}

void Montgomery::Multiply(Word* out, const Word* a, const Word* b) {
  WordsMultiply(product_.data(), a, Count(), b, Count());
  Reduce(out);
}

void Montgomery::Square(Word* out, const Word* a) {
  WordsSquare(product_.data(), a, Count());
  Reduce(out);
}

void Montgomery::Reduce(Word* out) {
  WordsMontgomeryReduce(out, product_.data(), modulus_.Words().data(), Count(), inverse_);
}

LimbArray Montgomery::Power(const LimbArray& base, const LimbArray& exponent) {
  const int window_bits = WindowBits(exponent.BitLength());
  // Entry i ends up as base^(2i + 1). Windows end in a set bit, so their values are odd and value
  // / 2 is the index.
  std::vector<std::vector<Word>> odd_powers(size_t{1} << (window_bits - 1), Enter(base));
  std::vector<Word> result(Count());
  // Until the table is full, result holds base^2, the step from one odd power to the next.
  Square(result.data(), odd_powers[0].data());
  for (size_t i = 1; i < odd_powers.size(); ++i)
    Multiply(odd_powers[i].data(), odd_powers[i - 1].data(), result.data());

  const int top = exponent.BitLength() - 1;
  const Window first(exponent, top, window_bits);
  result = odd_powers[first.value / 2];
  for (int bit = first.lowest - 1; bit >= 0; --bit) {
    if (!BitAt(exponent, bit)) {
      Square(result.data(), result.data());
      continue;
    }
    const Window window(exponent, bit, window_bits);
    // One squaring for each bit of the window makes room for its value. After the first window 101
    // of 10110 the power is 5; the window 1 makes it 10, then 11, and the last clear bit 22.
    for (; bit >= window.lowest; --bit) Square(result.data(), result.data());
    Multiply(result.data(), result.data(), odd_powers[window.value / 2].data());
    // The squaring loop has already stepped below the window, and the outer loop will decrement
    // once more.
    ++bit;
  }
  return Leave(result.data());
}

}  // namespace tarn::pubkey
