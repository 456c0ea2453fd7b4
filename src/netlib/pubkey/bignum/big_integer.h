// The signed whole number of any size with which RSA, DSA and Diffie–Hellman compute. It behaves like a
// built-in type: operations return new values, and only those that can fail have a result code.
//
//   const BigInteger m = BigInteger::FromBytes(message), n = BigInteger::FromBytes(key.n);
//   BigInteger c;
//   if (int error = m.ModPow(BigInteger::FromBytes(key.e), n, c)) return error;
//   return c.ToBytes(out);
//
// Not constant in time: what an operation costs depends on the values. Nothing is wiped.
#pragma once

#include <compare>
#include <string_view>

#include "netlib/base/text/string.h"
#include "netlib/pubkey/bignum/limb_array.h"

namespace tarn::pubkey {

class BigInteger {
 public:
  BigInteger() = default;     // zero
  BigInteger(int64_t value);  // NOLINT: numbers mix with constants
  BigInteger(LimbArray magnitude, int sign);
  static BigInteger FromBytes(ByteView bytes);  // unsigned, the most significant byte first
  static BigInteger FromTwosComplementBytes(ByteView bytes);
  // Zero for a radix outside 2 to 32. Letters of either case are digits; none is compared with the radix.
  static BigInteger FromString(std::string_view digits, int radix, int sign = 1);
  static BigInteger PowerOfTwo(int exponent);

  // Two's complement, the most significant byte first, and always with a sign bit: 255 takes two bytes.
  [[nodiscard]] int ToBytes(ByteString& out) const;
  void ToBytesBE(uint8_t* buffer, size_t length) const;  // sign-extended, or cut to its low bytes
  // A value that isn't negative without any leading zero; zero has no bytes. With a length, zeros are put in
  // front.
  [[nodiscard]] int ToUnsignedBytes(ByteString& out, int length = 0) const;
  // "-ff" in radix 16, capital letters in all others; an impossible radix counts as 10.
  [[nodiscard]] int ToRadixText(ByteString& out, int radix) const;

  int Sign() const { return sign_; }  // -1, 0 or 1
  const LimbArray& Magnitude() const { return magnitude_; }
  bool IsOdd() const { return magnitude_.IsOdd(); }
  int GetBitLength() const;  // of the two's complement form, without the sign bit
  int LowestSetBit() const { return magnitude_.LowestSetBit(); }
  bool TestBit(int index) const;  // of the two's complement form
  uint64_t Low64() const;         // likewise
  int Compare(const BigInteger& other) const;
  bool operator==(const BigInteger&) const = default;
  std::strong_ordering operator<=>(const BigInteger& other) const { return Compare(other) <=> 0; }

  BigInteger Abs() const { return {magnitude_, 1}; }
  BigInteger Negate() const { return {magnitude_, -sign_}; }
  BigInteger Add(const BigInteger& other) const;
  BigInteger Sub(const BigInteger& other) const;
  BigInteger Mul(const BigInteger& other) const;
  BigInteger Square() const;
  BigInteger ShiftLeft(int bits) const;   // a negative count shifts the other way
  BigInteger ShiftRight(int bits) const;  // rounds down, below zero too

  // Quotients are cut towards zero, remainders have this number's sign. By zero: both are zero.
  BigInteger Div(const BigInteger& divisor) const;
  BigInteger Rem(const BigInteger& divisor) const;
  void DivRem(const BigInteger& divisor, BigInteger& quotient, BigInteger& remainder) const;

  // From here on: 0 or one of PubkeyError's codes. An output is written last, so it may be an operand; when
  // the operation fails it stays as it is.

  [[nodiscard]] int PowWord(int exponent, BigInteger& result) const;  // kNegativeExponent
  // All results lie in 0 to modulus - 1; kModulusNotPositive for one below 1, kNotInvertible for a common
  // factor.
  [[nodiscard]] int Mod(const BigInteger& modulus, BigInteger& result) const;
  [[nodiscard]] int ModInverse(const BigInteger& modulus, BigInteger& result) const;
  [[nodiscard]] int ModPow(const BigInteger& exponent, const BigInteger& modulus, BigInteger& result) const;

  // A random number of exactly that many bits, at least 1; one from 0 to limit - 1, each as likely as the
  // others. CryptoError::kNotOnPlatform when there are no random bytes.
  [[nodiscard]] static int RandomBits(int bits, BigInteger& result);
  [[nodiscard]] static int RandomBelow(const BigInteger& limit, BigInteger& result);

 private:
  LimbArray magnitude_;
  int sign_ = 0;
};

}  // namespace tarn::pubkey
