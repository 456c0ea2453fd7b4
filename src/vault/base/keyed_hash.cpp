#include "vault/base/keyed_hash.h"

#include "netlib/crypto/primitives/hmac.h"
#include "netlib/crypto/primitives/sha2.h"

namespace tarn::vault {

namespace {

using crypto::Hmac;
using crypto::Sha256;

Sha256 Begin(bool legacy) {
  return legacy ? Sha256(Sha256::Words{}) : Sha256();
}

}  // namespace

VaultHash VaultHashBuffer(const void* data, size_t length, bool legacy) {
  VaultHash hash;
  Sha256 digest = Begin(legacy);
  digest.Update(data, length);
  digest.Finish(hash.data());
  return hash;
}

VaultHash VaultHmacSha256(const void* key, size_t key_length, const void* data_1, size_t length_1,
                          const void* data_2, size_t length_2, bool legacy) {
  VaultHash hash;
  Hmac<Sha256> mac(key, key_length, Begin(legacy));
  mac.Update(data_1, length_1);
  mac.Update(data_2, length_2);
  mac.Finish(hash.data());
  return hash;
}

void VaultPbkdf2(const void* password, size_t password_length, const void* salt, size_t salt_length,
                 uint32_t iterations, uint8_t* out, size_t length, bool legacy) {
  const Hmac<Sha256> mac(password, password_length, Begin(legacy));
  crypto::Pbkdf2(mac, salt, salt_length, iterations, out, length / sizeof(VaultHash) * sizeof(VaultHash));
}

}  // namespace tarn::vault
