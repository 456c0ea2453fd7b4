/*
 * Fits the private and public numbers of an RSA key to lengths derived from its modulus alone.
 */
#include "netlib/pubkey/records/rsa_key_data.h"

#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

int RsaKeyData::ModulusBytes() const {
  return (BytesBitLength(n) + 63) / 64 * 8;
}

int RsaKeyData::AllocateParts() {
  const int length = ModulusBytes();
  for (String* number : {&n, &d})
    if (int error = BigNumber::FitToLength(length, *number)) return error;
  // A 1000-bit modulus counts as 128 bytes, so these get 64 each.
  for (String* number : {&p, &q, &dp, &dq, &q_inverse})
    if (int error = BigNumber::FitToLength(length / 2, *number)) return error;
  return 0;
}

}  // namespace tarn::pubkey
