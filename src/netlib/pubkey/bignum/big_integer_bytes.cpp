// How a BigInteger is read from bytes and digits, and written as such.

#include <algorithm>
#include <string>

#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

// The digits in ToRadixText end with "V", which stands for 31.
constexpr int kMaxRadix = 32;

// As many digits of a radix as always fit in a word.
struct DigitGroup {
  int digits = 0;
  Word power = 1;  // radix ^ digits

  explicit DigitGroup(Word radix) {
    // Tested before multiplying, so the power can't overflow. Radix 10 stops at 10^18 with 18
    // digits, radix 16 at 2^60 with 15. A radix below 2 must not come here.
    while (power <= INT64_MAX / radix) {
      power *= radix;
      ++digits;
    }
  }
};

// Characters before "0" come out negative, which FromString rejects: "-" gives 45 - 65 + 10 = -10.
int DigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  return c >= 'a' && c <= 'z' ? c - 'a' + 10 : static_cast<uint8_t>(c) - 'A' + 10;
}

}  // namespace

BigInteger BigInteger::FromBytes(ByteView bytes) {
  return {LimbArray::FromBytes(bytes), 1};
}

BigInteger BigInteger::FromTwosComplementBytes(ByteView bytes) {
  const BigInteger value = FromBytes(bytes);
  if (bytes.empty() || bytes[0] < 0x80) return value;
  // A set top bit counts negatively: the byte FF is 255 - 256 = -1, and 80 is 128 - 256 = -128.
  return value.Sub(PowerOfTwo(static_cast<int>(bytes.size()) * 8));
}

BigInteger BigInteger::FromString(std::string_view digits, int radix, int sign) {
  if (radix < 2 || radix > kMaxRadix) return {};
  LimbArray value;
  for (char c : digits) {
    const int digit = DigitValue(c);
    // The whole text then gives zero, as "-5" does; a minus has to be passed as the sign.
    if (digit < 0) return {};
    value.MulAddWord(static_cast<Word>(radix), static_cast<Word>(digit));
  }
  return {std::move(value), sign};
}

int BigInteger::ToBytes(ByteString& out) const {
  // 127 has 7 bits and takes one byte, 255 has 8 and takes two, and zero takes one.
  const int length = GetBitLength() / 8 + 1;
  if (int error = out.SetLength(length)) return error;
  ToBytesBE(out.Bytes(), static_cast<size_t>(length));
  return 0;
}

void BigInteger::ToBytesBE(uint8_t* buffer, size_t length) const {
  // -m is the inverse of m - 1
  LimbArray bits = magnitude_;
  if (sign_ < 0) bits.SubInPlace(LimbArray(1));
  // Words beyond the magnitude read as 0, so the inversion also supplies the sign extension: -256
  // in two bytes is 00FF inverted, FF00.
  const uint8_t inverse = sign_ < 0 ? 0xFF : 0;
  for (size_t i = 0; i < length; ++i) {
    const Word word = bits.WordAt(i / sizeof(Word));
    buffer[length - 1 - i] = static_cast<uint8_t>(word >> i % sizeof(Word) * 8) ^ inverse;
  }
}

int BigInteger::ToUnsignedBytes(ByteString& out, int length) const {
  if (int error = ToBytes(out)) return error;
  // Removes the sign byte, and for zero its only byte, before padding, so that the length applies
  // to the digits alone.
  StripLeadingZeros(out);
  return BytesPadLeftZeros(out, length);
}

int BigInteger::ToRadixText(ByteString& out, int radix) const {
  if (radix < 2 || radix > kMaxRadix) radix = 10;
  // The loop below writes nothing for zero.
  if (sign_ == 0) return out.Assign("0");

  const char* const digits = radix == 16 ? "0123456789abcdef" : "0123456789ABCDEFGHIJKLMNOPQRSTUV";
  const auto base = static_cast<Word>(radix);
  const DigitGroup group(base);
  std::string text;  // backwards
  for (LimbArray rest = magnitude_; !rest.IsZero();) {
    // One long division yields a whole group of digits, which are then split off with cheap word
    // divisions.
    Word part = rest.DivideOneWord(group.power);
    // While a higher group remains, zeros belong to the number and are written: 10^18 + 5 gives
    // "5" and 17 zeros before the "1". In the last group the digits stop with the value, so no
    // zeros lead.
    for (int i = 0; i < group.digits && (part != 0 || !rest.IsZero()); ++i, part /= base)
      text += digits[part % base];
  }
  if (sign_ < 0) text += '-';
  std::reverse(text.begin(), text.end());
  return out.Assign(text);
}

}  // namespace tarn::pubkey
