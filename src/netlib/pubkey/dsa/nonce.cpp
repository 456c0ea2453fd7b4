/*
 * Hides k by adding a random multiple of q to it as an exponent, and by inverting only its product
 * with a random mask.
 */
#include "netlib/pubkey/dsa/nonce.h"

namespace tarn::pubkey {

int DsaHideExponent(const BigInteger& k, const BigInteger& q, BigInteger& exponent) {
  constexpr int kBits = 65;  // 64 random ones below one that is always set
  BigInteger factor;
  if (int error = BigInteger::RandomBits(kBits, factor)) return error;
  exponent = k.Add(q.Mul(factor));
  return 0;
}

int DsaInvertHidden(const BigInteger& k, const BigInteger& q, BigInteger& inverse) {
  BigInteger mask, masked_inverse;
  do {
    if (int error = BigInteger::RandomBelow(q, mask)) return error;
  } while (mask == 0);
  if (int error = k.Mul(mask).ModInverse(q, masked_inverse)) return error;
  // Multiplying by the mask takes it out again: for q = 11, k = 3, mask 5, 1 / 15 is 3, and 3 * 5
  // gives 4 = 1 / 3.
  inverse = masked_inverse.Mul(mask).Rem(q);
  return 0;
}

}  // namespace tarn::pubkey
