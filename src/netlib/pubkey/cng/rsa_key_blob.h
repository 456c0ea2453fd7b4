// RSA keys in the form that the platform's key store takes and gives; platform/crypto/key_blob.h describes
// it.
#pragma once

#include "netlib/pubkey/records/rsa_key_data.h"
#include "platform/crypto/key_bytes.h"

namespace tarn::pubkey {

struct CngKeyBlob {
  const char16_t* type;
  platform::KeyBytes bytes;
};

// With all that the key has: every private number, the primes alone, or only the public ones. Numbers go as
// they are, see RsaKeyData::AllocateParts.
CngKeyBlob RsaKeyToCngBlob(const RsaKeyData& key);

// kDamagedBlob for a blob that ends too early.
[[nodiscard]] int RsaKeyFromCngBlob(ByteView blob, RsaKeyData& key);

}  // namespace tarn::pubkey
