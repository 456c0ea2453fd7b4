// New RSA keys: a modulus of exactly `bits` bits, the public exponent 65537 and every private number.
//
// Both functions return 0, CryptoError::kNotOnPlatform or Error::kOutOfMemory, and then leave the key alone.
#pragma once

#include "netlib/pubkey/records/rsa_key_data.h"

namespace tarn::pubkey {

// The first prime is drawn so large that the product rarely falls short.
[[nodiscard]] int RsaGenerateKeyRanged(int bits, RsaKeyData& key);
// Both primes are of any size that their length allows, and d has a leading byte without its top bit.
[[nodiscard]] int RsaGenerateKeySieved(int bits, RsaKeyData& key);

}  // namespace tarn::pubkey
