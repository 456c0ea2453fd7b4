/*
 * Does arithmetic on vectors of words, the least significant first, and leaves the inner loops to
 * the functions of words.h. Steps that may leave zero words at the top are followed by Normalize,
 * because Compare, BitLength and DivMod take the word count as a measure of size. Carries and
 * borrows that outlast the shorter operand are followed up here. DivMod treats small cases apart
 * and otherwise finds the quotient word by word, from the top.
 */
#include "netlib/pubkey/bignum/limb_array.h"

#include <algorithm>
#include <bit>

#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

constexpr Word kMaxWord = ~Word{0};

DoubleWord Join(Word high, Word low) {
  return static_cast<DoubleWord>(high) << kWordBits | low;
}

// The remainder has to be less than the divisor, or the quotient wouldn't fit in a word. Starting
// from 0, each step keeps it so for the next.
Word DivideStep(Word& remainder, Word next, Word divisor) {
  const DoubleWord value = Join(remainder, next);
  remainder = static_cast<Word>(value % divisor);
  return static_cast<Word>(value / divisor);
}

// One digit of the quotient, at most one too large (Knuth, The Art of Computer Programming 2, 4.3.1,
// algorithm D). `rest` is the top of what is still to be divided; the divisor's top bit is set.
Word EstimateDigit(const Word* rest, const Word* divisor_top) {
  // Reads a second word of the divisor and a third of the rest, which is why DivMod handles
  // divisors of one word itself.
  const Word high = divisor_top[0], low = divisor_top[-1];
  const DoubleWord value = Join(rest[0], rest[-1]);
  // With equal top words the quotient would need more than one word, so the greatest digit is the
  // first guess.
  Word digit = rest[0] >= high ? kMaxWord : static_cast<Word>(value / high);
  DoubleWord remainder = value - static_cast<DoubleWord>(digit) * high;
  // Corrects the guess by the second word. With decimal digits for words, 412 by 58: 41 / 5 gives
  // 8, remainder 1, but 8 * 8 exceeds 12, so 7; then 7 * 8 doesn't exceed 62. A remainder longer
  // than a word ends the loop, as no product of two words could exceed it with the next word
  // joined on.
  while (remainder <= kMaxWord &&
         static_cast<DoubleWord>(digit) * low > Join(static_cast<Word>(remainder), rest[-2])) {
    --digit;
    remainder += high;
  }
  return digit;
}

}  // namespace

LimbArray::LimbArray(Word value) {
  if (value != 0) words_.push_back(value);
}

LimbArray::LimbArray(std::vector<Word> words) : words_(std::move(words)) {
  Normalize();
}

LimbArray LimbArray::FromBytes(ByteView bytes) {
  // Rounded up, so that a last, incomplete word has room; leading zero bytes are dropped with the
  // normalizing.
  std::vector<Word> words((bytes.size() + sizeof(Word) - 1) / sizeof(Word));
  for (size_t i = 0; i < bytes.size(); ++i) {
    const Word byte = bytes[bytes.size() - 1 - i];
    words[i / sizeof(Word)] |= byte << i % sizeof(Word) * 8;
  }
  return LimbArray(std::move(words));
}

void LimbArray::Normalize() {
  while (!words_.empty() && words_.back() == 0) words_.pop_back();
}

int LimbArray::BitLength() const {
  return IsZero() ? 0 : static_cast<int>(Count()) * kWordBits - std::countl_zero(words_.back());
}

int LimbArray::LowestSetBit() const {
  for (size_t i = 0; i < Count(); ++i)
    if (words_[i] != 0) return static_cast<int>(i) * kWordBits + std::countr_zero(words_[i]);
  return -1;
}

int LimbArray::Compare(const LimbArray& other) const {
  // Without zero words at the top, more words mean a greater number.
  if (Count() != other.Count()) return Count() < other.Count() ? -1 : 1;
  return WordsCompare(words_.data(), other.words_.data(), Count());
}

void LimbArray::AddInPlace(const LimbArray& other) {
  // Read before the resize, which would change it if a number is added to itself.
  const size_t count = other.Count();
  words_.resize(std::max(Count(), count) + 1);
  Word carry = WordsAdd(words_.data(), words_.data(), other.words_.data(), count);
  // The carry moves on while words wrap round to 0, and at the latest ends in the word just added.
  for (size_t i = count; carry != 0; ++i) carry = ++words_[i] == 0;
  Normalize();
}

int LimbArray::SubInPlace(const LimbArray& other) {
  const int order = Compare(other);
  if (order < 0) {
    // Subtracts the other way round in a copy, as `other` must not change. This goes one level
    // deep, since the copy is the greater.
    LimbArray greater = other;
    greater.SubInPlace(*this);
    *this = std::move(greater);
    return order;
  }
  const size_t count = other.Count();
  Word borrow = WordsSubtract(words_.data(), words_.data(), other.words_.data(), count);
  // This number is at least as great as the other, so a word that isn't 0 stops the borrow before
  // the end.
  for (size_t i = count; borrow != 0; ++i) borrow = words_[i]-- == 0;
  Normalize();
  return order;
}

void LimbArray::MulAddWord(Word factor, Word addend) {
  for (Word& word : words_) {
    // Can't overflow: with B values to a word, the most is (B - 1) * (B - 1) + (B - 1), less than
    // B * B.
    const DoubleWord sum = static_cast<DoubleWord>(word) * factor + addend;
    word = static_cast<Word>(sum);
    addend = static_cast<Word>(sum >> kWordBits);
  }
  // For zero the loop does nothing and this word is the whole result.
  words_.push_back(addend);
  Normalize();
}

void LimbArray::ShiftLeft(int bits) {
  // Zero words put into an empty number would break its form.
  if (IsZero() || bits <= 0) return;
  words_.insert(words_.begin(), static_cast<size_t>(bits / kWordBits), Word{0});
  bits %= kWordBits;
  // The loop would otherwise shift a word by its full width, which C++ leaves undefined.
  if (bits == 0) return;
  words_.push_back(0);
  // From the top down, because each word takes bits from the one below as it was before the shift.
  for (size_t i = Count() - 1; i > 0; --i)
    words_[i] = words_[i] << bits | words_[i - 1] >> (kWordBits - bits);
  words_[0] <<= bits;
  Normalize();
}

void LimbArray::ShiftRight(int bits) {
  if (bits <= 0) return;
  const auto dropped = static_cast<size_t>(bits / kWordBits);
  // Limited to the words there are: a shift beyond the number leaves zero.
  words_.erase(words_.begin(), words_.begin() + static_cast<ptrdiff_t>(std::min(dropped, Count())));
  bits %= kWordBits;
  if (bits == 0) return;
  // Upwards here, as bits come from the word above, which must still be unshifted; above the top
  // WordAt gives 0.
  for (size_t i = 0; i < Count(); ++i) words_[i] = words_[i] >> bits | WordAt(i + 1) << (kWordBits - bits);
  Normalize();
}

void LimbArray::KeepLowBits(int bits) {
  const auto whole = static_cast<size_t>(bits / kWordBits);
  if (whole >= Count()) return;
  words_.resize(whole + 1);
  // For a multiple of the word size the mask is 0, and the extra word goes away in Normalize. With
  // 4 bits, 0x1F becomes 0xF.
  words_[whole] &= (Word{1} << bits % kWordBits) - 1;
  Normalize();
}

LimbArray LimbArray::Multiply(const LimbArray& a, const LimbArray& b) {
  if (a.IsZero() || b.IsZero()) return {};
  std::vector<Word> product(a.Count() + b.Count());
  WordsMultiply(product.data(), a.words_.data(), a.Count(), b.words_.data(), b.Count());
  return LimbArray(std::move(product));
}

LimbArray LimbArray::Square(const LimbArray& a) {
  std::vector<Word> square(2 * a.Count());
  WordsSquare(square.data(), a.words_.data(), a.Count());
  return LimbArray(std::move(square));
}

int LimbArray::DivMod(const LimbArray& a, const LimbArray& b, LimbArray& quotient, LimbArray& remainder) {
  if (b.IsZero()) return PubkeyError::kDivisionByZero;
  if (a.Compare(b) < 0) {
    // Before the quotient is cleared, which may be `a` itself.
    remainder = a;
    quotient = {};
    return 0;
  }
  if (b.Count() == 1) {
    // Copied, because writing the quotient or remainder may overwrite `b`.
    const Word divisor = b.words_[0];
    quotient = a;
    remainder = LimbArray(quotient.DivideOneWord(divisor));
    return 0;
  }

  // Shifting both numbers sets the divisor's top bit, as EstimateDigit needs. The quotient stays
  // the same; the remainder is shifted too, until the end.
  const int shift = std::countl_zero(b.words_.back());
  LimbArray divisor = b, rest = a;
  divisor.ShiftLeft(shift);
  rest.ShiftLeft(shift);
  // One word more than `a`, whether or not the shift has filled it, so that the first digit finds
  // a word above the divisor's length.
  rest.words_.resize(a.Count() + 1);

  const size_t count = divisor.Count();
  std::vector<Word> digits(a.Count() - count + 1);
  for (size_t i = digits.size(); i-- > 0;) {
    Word* part = &rest.words_[i];
    Word digit = EstimateDigit(part + count, &divisor.words_.back());
    // The multiple is subtracted below part[count], and what is still owed comes back. If that
    // word can't cover it, the digit was one too large and the divisor is added back once.
    if (WordsMulSub(part, divisor.words_.data(), count, digit) > part[count]) {
      --digit;
      WordsAdd(part, part, divisor.words_.data(), count);
    }
    // What remains is less than the divisor and fits in the words below, which also keeps the next
    // digit within a word.
    part[count] = 0;
    digits[i] = digit;
  }
  // Not left to ShiftRight, which returns at once for a shift of 0 and would keep the zero words.
  rest.Normalize();
  rest.ShiftRight(shift);
  quotient = LimbArray(std::move(digits));
  remainder = std::move(rest);
  return 0;
}

Word LimbArray::DivideOneWord(Word divisor) {
  Word remainder = 0;
  // From the top down, with the remainder carried into the next lower word; the quotient replaces
  // the number in place.
  for (size_t i = Count(); i-- > 0;) words_[i] = DivideStep(remainder, words_[i], divisor);
  Normalize();
  return remainder;
}

Word LimbArray::ModWord(Word divisor) const {
  Word remainder = 0;
  for (size_t i = Count(); i-- > 0;) DivideStep(remainder, words_[i], divisor);
  return remainder;
}

}  // namespace tarn::pubkey
