/*
 * Implements long arithmetic as loops over word arrays, from the lowest word up, with a carry or
 * borrow handed from one word to the next. WordsMulAddWord is the core: WordsMultiply and
 * WordsSquare stack its rows into a product, and WordsMontgomeryReduce uses it to clear the lower
 * half of a value. MontgomeryInverse supplies the factor that the reduction needs and has to be
 * computed from the same modulus.
 */
#include "netlib/pubkey/bignum/words.h"

#include <algorithm>

namespace tarn::pubkey {

namespace {

// low word of a * b + c + d, which always fits in two; the high one becomes the carry.
inline Word MulAdd(Word a, Word b, Word c, Word& carry) {
  // The cast must come before the product, or its high word would be lost. The largest sum, (2^64
  // - 1)^2 + 2 * (2^64 - 1), is exactly 2^128 - 1.
  const DoubleWord sum = static_cast<DoubleWord>(a) * b + c + carry;
  carry = static_cast<Word>(sum >> kWordBits);
  return static_cast<Word>(sum);
}

}  // namespace

int WordsCompare(const Word* a, const Word* b, size_t count) {
  // Goes from the top word down, because the highest difference decides. Zero words compare as
  // equal.
  while (count-- > 0)
    if (a[count] != b[count]) return a[count] < b[count] ? -1 : 1;
  return 0;
}

Word WordsAdd(Word* out, const Word* a, const Word* b, size_t count) {
  Word carry = 0;
  for (size_t i = 0; i < count; ++i) {
    const DoubleWord sum = static_cast<DoubleWord>(a[i]) + b[i] + carry;
    out[i] = static_cast<Word>(sum);
    carry = static_cast<Word>(sum >> kWordBits);
  }
  return carry;
}

Word WordsSubtract(Word* out, const Word* a, const Word* b, size_t count) {
  Word borrow = 0;
  for (size_t i = 0; i < count; ++i) {
    const DoubleWord difference = static_cast<DoubleWord>(a[i]) - b[i] - borrow;
    out[i] = static_cast<Word>(difference);
    // A negative difference wraps around in 128 bits and leaves the high word all ones, of which
    // one bit is the borrow: 0 - 1 gives a word of ones and borrow 1.
    borrow = static_cast<Word>(difference >> kWordBits) & 1;
  }
  return borrow;
}

Word WordsMulAddWord(Word* out, const Word* a, size_t count, Word factor) {
  Word carry = 0;
  size_t i = 0;
  for (; i + 4 <= count; i += 4) {
    out[i] = MulAdd(a[i], factor, out[i], carry);
    out[i + 1] = MulAdd(a[i + 1], factor, out[i + 1], carry);
    out[i + 2] = MulAdd(a[i + 2], factor, out[i + 2], carry);
    out[i + 3] = MulAdd(a[i + 3], factor, out[i + 3], carry);
  }
  for (; i < count; ++i) out[i] = MulAdd(a[i], factor, out[i], carry);
  return carry;
}

Word WordsMulSub(Word* out, const Word* a, size_t count, Word factor) {
  Word borrow = 0;
  for (size_t i = 0; i < count; ++i) {
    const Word product = MulAdd(a[i], factor, 0, borrow);
    // Compares with the old word, so it must come before the subtraction. The addition can't
    // overflow: when the product's high word is 2^64 - 1, its low word is 0 and nothing is
    // borrowed.
    borrow += out[i] < product;
    out[i] -= product;
  }
  return borrow;
}

void WordsMultiply(Word* out, const Word* a, size_t a_count, const Word* b, size_t b_count) {
  // Clearing the lower a_count words is enough: row i stores its carry in word a_count + i, which
  // later rows then add to.
  std::fill_n(out, a_count, Word{0});
  for (size_t i = 0; i < b_count; ++i) out[a_count + i] = WordsMulAddWord(out + i, a, a_count, b[i]);
}

void WordsSquare(Word* out, const Word* a, size_t count) {
  std::fill_n(out, 2 * count, Word{0});
  // Products of two different words are worked out once, for the pairs with i below j. Row i
  // begins at word 2i + 1, the place of a[i] * a[i + 1].
  for (size_t i = 0; i + 1 < count; ++i)
    out[count + i] = WordsMulAddWord(out + 2 * i + 1, a + i + 1, count - i - 1, a[i]);

  Word shifted_out = 0, carry = 0;  // each product above counts twice, each square once
  for (size_t i = 0; i < count; ++i) {
    const DoubleWord square = static_cast<DoubleWord>(a[i]) * a[i];
    const Word low = out[2 * i], high = out[2 * i + 1];
    // Doubles the cross products by a shift of one bit and adds the square in the same pass; the
    // bit shifted out and the carry travel separately to the next pair of words.
    DoubleWord sum = static_cast<DoubleWord>(low << 1 | shifted_out) + static_cast<Word>(square) + carry;
    out[2 * i] = static_cast<Word>(sum);
    sum = static_cast<DoubleWord>(high << 1 | low >> 63) + static_cast<Word>(square >> kWordBits) +
          static_cast<Word>(sum >> kWordBits);
    out[2 * i + 1] = static_cast<Word>(sum);
    shifted_out = high >> 63;
    carry = static_cast<Word>(sum >> kWordBits);
  }
}

Word MontgomeryInverse(Word lowest_word) {
  Word inverse = lowest_word;  // right in its lowest 3 bits, and each step doubles them
  // For lowest word 3 the start is right modulo 8, as 3 * 3 = 9. One step gives 3 * (2 - 9) = -21,
  // and 3 * -21 = -63 is 1 modulo 64.
  for (int bits = 3; bits < kWordBits; bits *= 2) inverse *= 2 - lowest_word * inverse;
  return -inverse;
}

void WordsMontgomeryReduce(Word* out, Word* value, const Word* modulus, size_t count, Word inverse) {
  Word carry = 0;
  for (size_t i = 0; i < count; ++i) {
    // The factor is chosen so that adding this multiple of the modulus makes word i zero. After
    // `count` rounds the lower half is zero, and the upper half is the value divided by 2^(64 *
    // count).
    const Word high = WordsMulAddWord(value + i, modulus, count, value[i] * inverse);
    const DoubleWord sum = static_cast<DoubleWord>(value[i + count]) + high + carry;
    value[i + count] = static_cast<Word>(sum);
    carry = static_cast<Word>(sum >> kWordBits);
  }
  const Word* high = value + count;
  // The quotient is below twice the modulus, so one subtraction is enough. A carry stands for a
  // bit above the top word, which the subtraction's dropped borrow cancels.
  if (carry != 0 || WordsCompare(high, modulus, count) >= 0)
    WordsSubtract(out, high, modulus, count);
  else
    std::copy_n(high, count, out);
}

}  // namespace tarn::pubkey
