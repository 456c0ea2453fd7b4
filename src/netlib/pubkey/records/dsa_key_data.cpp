/*
 * Completes and resizes the numbers of a DSA key: the public value is g^x mod p, and the lengths
 * to fit follow from those of p and q.
 */
#include "netlib/pubkey/records/dsa_key_data.h"

#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

// FIPS 186-4, 4.2, with 160 bits for all smaller primes.
int PrivateValueBytes(int prime_bits, int q_length) {
  if (prime_bits < 2048) return 20;
  // A length of 31 to 33 bytes counts as 256 bits, since a number may have lost a leading zero or
  // gained one.
  const bool has_256_bits = q_length >= 31 && q_length <= 33;
  return prime_bits < 3072 && !has_256_bits ? 28 : 32;
}

}  // namespace

int DsaKeyData::CompletePublicKey() {
  if (HasPublicKey() || !HasPrivateKey()) return 0;
  BigInteger value;
  const BigInteger exponent = BigInteger::FromBytes(x), modulus = BigInteger::FromBytes(p);
  if (int error = BigInteger::FromBytes(g).ModPow(exponent, modulus, value)) return error;
  return value.ToUnsignedBytes(y);
}

int DsaKeyData::AllocateParts() {
  // Lengths of 127, 128 and 129 bytes all give 128.
  const int prime_bytes = (p.Length() + 1) / 8 * 8;  // one byte more or less is forgiven
  const int private_bytes = PrivateValueBytes(prime_bytes * 8, q.Length());
  // The numbers are changed one after the other, so after an error the earlier ones already have
  // their new length.
  for (String* number : {&p, &g, &y})
    if (int error = BigNumber::FitToLength(prime_bytes, *number)) return error;
  for (String* number : {&q, &x})
    if (int error = BigNumber::FitToLength(private_bytes, *number)) return error;
  return 0;
}

}  // namespace tarn::pubkey
