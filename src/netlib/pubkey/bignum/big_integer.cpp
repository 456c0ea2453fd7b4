/*
 * Computes with signed numbers kept as a sign and a LimbArray magnitude. The operations work on
 * the magnitudes and settle the sign separately; the two's complement form is not stored but
 * derived where bits are asked for. Zero has the sign 0, which the constructor from a magnitude
 * enforces and on which comparison and addition rely. Results are built in locals before an output
 * is written, since outputs may be operands.
 */
#include "netlib/pubkey/bignum/big_integer.h"

#include "netlib/crypto/random/random_generator.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

// Negated as an unsigned word, because INT64_MIN has no positive counterpart in int64_t; here it
// becomes 2^63.
BigInteger::BigInteger(int64_t value)
    : magnitude_(value < 0 ? -static_cast<Word>(value) : static_cast<Word>(value)),
      sign_((value > 0) - (value < 0)) {}

// Tests the member, not the parameter that has just been moved from. A caller may thus pass any
// sign for a result that turns out to be zero, but not 0 for one that doesn't.
BigInteger::BigInteger(LimbArray magnitude, int sign)
    : magnitude_(std::move(magnitude)), sign_(magnitude_.IsZero() ? 0 : sign) {}

BigInteger BigInteger::PowerOfTwo(int exponent) {
  return BigInteger(1).ShiftLeft(exponent);
}

// -128 needs 7 bits beside the sign bit, as 0x80 shows, but -129 needs 8: below zero a power of
// two takes one less.
int BigInteger::GetBitLength() const {
  const int length = magnitude_.BitLength();
  const bool is_power_of_two = length == magnitude_.LowestSetBit() + 1;
  return sign_ < 0 && is_power_of_two ? length - 1 : length;
}

// -6 is ...11010 and its magnitude 110: bits 0 and 1 are the same, from bit 2 on they are
// inverted. Beyond the magnitude this yields the sign bit.
bool BigInteger::TestBit(int index) const {
  if (index < 0) return false;
  const bool bit = magnitude_.WordAt(static_cast<size_t>(index) / kWordBits) >> index % kWordBits & 1;
  // -m is the inverse of m above its lowest set bit, and m itself up to there
  return sign_ < 0 && index > LowestSetBit() ? !bit : bit;
}

uint64_t BigInteger::Low64() const {
  return sign_ < 0 ? -magnitude_.WordAt(0) : magnitude_.WordAt(0);
}

int BigInteger::Compare(const BigInteger& other) const {
  if (sign_ != other.sign_) return sign_ < other.sign_ ? -1 : 1;
  // Of two negative numbers the one with the greater magnitude is less, so the sign turns the
  // order round.
  return sign_ * magnitude_.Compare(other.magnitude_);
}

BigInteger BigInteger::Add(const BigInteger& other) const {
  // The sums below take their sign from this number, and with 0 the other one would be lost.
  if (sign_ == 0) return other;
  LimbArray sum = magnitude_;
  if (sign_ == -other.sign_) {
    // 3 + -5: the distance is 2 and the order -1, which turns the sign to give -2. Equal
    // magnitudes leave zero.
    const int order = sum.SubInPlace(other.magnitude_);
    return {std::move(sum), sign_ * order};
  }
  sum.AddInPlace(other.magnitude_);
  return {std::move(sum), sign_};
}

BigInteger BigInteger::Sub(const BigInteger& other) const {
  return Add(other.Negate());
}

BigInteger BigInteger::Mul(const BigInteger& other) const {
  return {LimbArray::Multiply(magnitude_, other.magnitude_), sign_ * other.sign_};
}

BigInteger BigInteger::Square() const {
  return {LimbArray::Square(magnitude_), 1};
}

BigInteger BigInteger::ShiftLeft(int bits) const {
  if (bits < 0) return ShiftRight(-bits);
  LimbArray shifted = magnitude_;
  shifted.ShiftLeft(bits);
  return {std::move(shifted), sign_};
}

BigInteger BigInteger::ShiftRight(int bits) const {
  if (bits < 0) return ShiftLeft(-bits);
  LimbArray shifted = magnitude_;
  shifted.ShiftRight(bits);
  // Dropping bits of a magnitude rounds towards zero; if a set bit was lost, one more is needed to
  // round down. -5 shifted by 1 gives 2, then 3, so -3.
  if (sign_ < 0 && LowestSetBit() < bits) shifted.AddInPlace(LimbArray(1));
  return {std::move(shifted), sign_};
}

void BigInteger::DivRem(const BigInteger& divisor, BigInteger& quotient, BigInteger& remainder) const {
  LimbArray quotient_magnitude, remainder_magnitude;
  (void)LimbArray::DivMod(magnitude_, divisor.magnitude_, quotient_magnitude, remainder_magnitude);
  // Taken before the outputs are written, as either may be this number or the divisor. -7 by 2
  // gives -3, remainder -1.
  const int quotient_sign = sign_ * divisor.sign_, remainder_sign = sign_;
  quotient = {std::move(quotient_magnitude), quotient_sign};
  remainder = {std::move(remainder_magnitude), remainder_sign};
}

BigInteger BigInteger::Div(const BigInteger& divisor) const {
  BigInteger quotient, remainder;
  DivRem(divisor, quotient, remainder);
  return quotient;
}

BigInteger BigInteger::Rem(const BigInteger& divisor) const {
  BigInteger quotient, remainder;
  DivRem(divisor, quotient, remainder);
  return remainder;
}

int BigInteger::PowWord(int exponent, BigInteger& result) const {
  if (exponent < 0) return PubkeyError::kNegativeExponent;
  BigInteger power = 1, square = *this;
  for (; exponent != 0; exponent >>= 1) {
    if ((exponent & 1) != 0) power = power.Mul(square);
    // Skips the last squaring, the largest, whose result nobody would use. For exponent 5 the
    // powers 1 and 4 are multiplied.
    if (exponent > 1) square = square.Square();
  }
  result = std::move(power);
  return 0;
}

int BigInteger::RandomBits(int bits, BigInteger& result) {
  BigInteger low;
  if (int error = RandomBelow(PowerOfTwo(bits - 1), low)) return error;
  // The top bit is set by the addition and the bits below it are random.
  result = low.Add(PowerOfTwo(bits - 1));
  return 0;
}

int BigInteger::RandomBelow(const BigInteger& limit, BigInteger& result) {
  // The limit has to be at least 1; with 0 no draw would be small enough to end the loop. For 10
  // the bits are those of 9, four: draws of 10 to 15 are thrown away, since reducing them would
  // favour small numbers. More than half of the possible draws fit.
  const int bits = limit.Sub(1).GetBitLength();
  LimbArray drawn;
  do {
    std::vector<Word> words(static_cast<size_t>(bits + kWordBits - 1) / kWordBits);
    const size_t length = words.size() * sizeof(Word);
    if (int error = crypto::RandomGenerator::Process().GetBytes(words.data(), length)) return error;
    drawn = LimbArray(std::move(words));
    drawn.KeepLowBits(bits);
  } while (drawn.Compare(limit.magnitude_) >= 0);
  result = {std::move(drawn), 1};
  return 0;
}

}  // namespace tarn::pubkey
