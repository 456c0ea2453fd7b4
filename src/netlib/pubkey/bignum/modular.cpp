// The modular operations of BigInteger.

#include <utility>

#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/bignum/montgomery.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

// `value` is not negative, the other two are above zero.
BigInteger PowerModuloAny(const BigInteger& value, const BigInteger& exponent, const BigInteger& modulus) {
  // Montgomery arithmetic works for odd moduli alone; an even one takes the plain way below, with
  // a division after each product.
  if (modulus.IsOdd())
    return {Montgomery(modulus.Magnitude()).Power(value.Magnitude(), exponent.Magnitude()), 1};
  // Starting from the value accounts for the exponent's top bit, so the loop begins one bit below
  // it. For 5, binary 101, it goes value, value^2, value^4, value^5.
  BigInteger power = value;
  for (int bit = exponent.GetBitLength() - 2; bit >= 0; --bit) {
    power = power.Square().Rem(modulus);
    if (exponent.TestBit(bit)) power = power.Mul(value).Rem(modulus);
  }
  return power.Rem(modulus);
}

}  // namespace

int BigInteger::Mod(const BigInteger& modulus, BigInteger& result) const {
  if (modulus.sign_ <= 0) return PubkeyError::kModulusNotPositive;
  BigInteger remainder = sign_ >= 0 && magnitude_.Compare(modulus.magnitude_) < 0 ? *this : Rem(modulus);
  // Rem can leave a negative remainder, and adding the modulus once brings it into range: -7
  // modulo 5 gives -2, then 3.
  result = remainder.sign_ < 0 ? remainder.Add(modulus) : std::move(remainder);
  return 0;
}

int BigInteger::ModInverse(const BigInteger& modulus, BigInteger& result) const {
  // Euclid's algorithm, where rest = factor * this modulo the modulus holds in every step.
  BigInteger rest, factor = 1, last_rest = modulus, last_factor;
  if (int error = Mod(modulus, rest)) return error;
  while (rest.sign_ != 0) {
    BigInteger quotient, next_rest;
    last_rest.DivRem(rest, quotient, next_rest);
    // For 3 modulo 7, rest runs through 3, 1, 0 and factor through 1, -2, 7; last_factor ends as
    // -2, which Mod turns into 5, and 3 * 5 = 15 leaves 1.
    BigInteger next_factor = last_factor.Sub(quotient.Mul(factor));
    last_rest = std::exchange(rest, std::move(next_rest));
    last_factor = std::exchange(factor, std::move(next_factor));
  }
  // last_rest is now the greatest common divisor, and an inverse exists just when that is 1.
  if (last_rest != BigInteger(1)) return PubkeyError::kNotInvertible;
  return last_factor.Mod(modulus, result);
}

int BigInteger::ModPow(const BigInteger& exponent, const BigInteger& modulus, BigInteger& result) const {
  BigInteger base;
  if (int error = Mod(modulus, base)) return error;
  // PowerModuloAny needs an exponent above zero. Mod turns the 1 into 0 when the modulus is 1.
  if (exponent.sign_ == 0) return BigInteger(1).Mod(modulus, result);
  BigInteger power = PowerModuloAny(base, exponent.Abs(), modulus);
  // A negative exponent is the inverse of the positive power, so this fails when the base shares a
  // factor with the modulus.
  if (exponent.sign_ < 0) return power.ModInverse(modulus, result);
  result = std::move(power);
  return 0;
}

}  // namespace tarn::pubkey
