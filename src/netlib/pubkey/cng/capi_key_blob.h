// Private keys as CryptoAPI takes them (PRIVATEKEYBLOB), with the least significant byte first.
#pragma once

#include "netlib/pubkey/records/dsa_key_data.h"
#include "netlib/pubkey/records/rsa_key_data.h"

namespace tarn::pubkey {

// Append the key. RSA's numbers are as long as the modulus wants.
[[nodiscard]] int CapiRsaKeyBlob(const RsaKeyData& key, ByteString& out);
[[nodiscard]] int CapiDsaKeyBlob(const DsaKeyData& key, ByteString& out);

}  // namespace tarn::pubkey
