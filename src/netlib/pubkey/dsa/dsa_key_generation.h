// New DSA keys with a domain of their own, whose prime p has exactly `bits` bits.
//
// Both functions return 0, PubkeyError::kKeySize, CryptoError::kNotOnPlatform or Error::kOutOfMemory, and
// then leave the key alone.
#pragma once

#include "netlib/pubkey/records/dsa_key_data.h"

namespace tarn::pubkey {

[[nodiscard]] int DsaGenerateKey(int bits, DsaKeyData& key);
// The domain comes out of a random seed by SHA-1 (FIPS 186-2, appendix 2.2); q has 160 bits.
[[nodiscard]] int DsaGenerateParameters(int bits, DsaKeyData& key);

}  // namespace tarn::pubkey
