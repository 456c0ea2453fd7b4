/*
 * Derives a key from a password with libcrypto's PBKDF2. The handle supplies the digest, the other
 * arguments travel in a parameter array, and one derive call fills the caller's buffer with
 * exactly `length` bytes.
 */
#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

#include "platform/crypto/bcrypt.h"
#include "platform/crypto/digests.h"

namespace tarn::platform {

int BCryptDeriveKeyPBKDF2(CryptoHandle algorithm, const uint8_t* password, uint32_t password_length,
                          const uint8_t* salt, uint32_t salt_length, uint64_t iterations, uint8_t* key,
                          uint32_t length) {
  const auto provider = CryptoObjectOf<DigestProvider>(algorithm);
  // PBKDF2 repeats an HMAC, so a provider opened for plain hashing is refused like a handle that
  // is no digest at all.
  if (provider == nullptr || !provider->is_hmac) return CryptoStatus::kInvalidHandle;
  if (iterations == 0) return CryptoStatus::kInvalidParameter;

  const std::unique_ptr<EVP_KDF, FreedBy<EVP_KDF_free>> pbkdf2(
      EVP_KDF_fetch(LibcryptoContext(), "PBKDF2", nullptr));
  const std::unique_ptr<EVP_KDF_CTX, FreedBy<EVP_KDF_CTX_free>> context(EVP_KDF_CTX_new(pbkdf2.get()));
  auto* digest = const_cast<char*>(EVP_MD_get0_name(provider->digest.get()));
  // The array holds pointers, not copies: password, salt and `iterations` must stay alive until
  // the derive call returns. Length 0 lets libcrypto measure the digest's name itself.
  const OSSL_PARAM params[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_PASSWORD, const_cast<uint8_t*>(password),
                                        password_length),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_SALT, const_cast<uint8_t*>(salt), salt_length),
      OSSL_PARAM_construct_uint64(OSSL_KDF_PARAM_ITER, &iterations),
      OSSL_PARAM_construct_end(),
  };
  return EVP_KDF_derive(context.get(), key, length, params) > 0 ? CryptoStatus::kSuccess
                                                                : CryptoStatus::kFailed;
}

}  // namespace tarn::platform
