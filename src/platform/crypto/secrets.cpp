/*
 * Turns the secret of a key agreement into key bytes by the function the caller names.
 * DeriveFromSecret picks the branch, and the helpers gather its inputs from the caller's buffer
 * list, join them with the secret where a hash or HMAC is wanted, and run libcrypto. HASH and HMAC
 * give as many bytes as their digest has, while the two KDF branches fix the length beforehand.
 */
#include "platform/crypto/secrets.h"

#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

#include <algorithm>

#include "platform/crypto/key_pairs.h"
#include "platform/crypto/libcrypto.h"

namespace tarn::platform {

namespace {

// All buffers of a type one after the other.
KeyBytes Parameter(const KdfBufferList* parameters, std::initializer_list<uint32_t> types) {
  KeyBytes joined;
  if (parameters == nullptr) return joined;
  // The order of `types` decides first, the order in the list only among buffers of one type. A
  // label asked for before a seed thus comes first even if the caller listed the seed first.
  for (const uint32_t type : types)
    for (const KdfBuffer& buffer : std::span(parameters->buffers, parameters->count))
      if (buffer.type == type && buffer.length > 0) {
        const auto* bytes = static_cast<const uint8_t*>(buffer.data);
        joined.insert(joined.end(), bytes, bytes + buffer.length);
      }
  return joined;
}

std::string HashName(const KdfBufferList* parameters) {
  std::string name;
  const KeyBytes text = Parameter(parameters, {KdfBuffer::kHashAlgorithm});
  // The name arrives as UTF-16 bytes, low byte first, and every second byte is kept: 53 00 48 00
  // becomes "SH". It ends at a zero or at the end of the buffer, and an odd last byte is ignored.
  for (size_t i = 0; i + 1 < text.size() && text[i] != 0; i += 2) name += static_cast<char>(text[i]);
  return name.empty() ? "SHA1" : name;
}

KeyBytes Message(ByteSpan secret, const KdfBufferList* parameters) {
  // The hashed message is prepend, secret, append, in that order; a missing part adds nothing.
  KeyBytes message = Parameter(parameters, {KdfBuffer::kSecretPrepend});
  const KeyBytes append = Parameter(parameters, {KdfBuffer::kSecretAppend});
  message.insert(message.end(), secret.begin(), secret.end());
  message.insert(message.end(), append.begin(), append.end());
  return message;
}

bool Hash(const std::string& name, const KeyBytes& message, KeyBytes& key) {
  // Room for the longest digest, cut afterwards to the real length, such as 32 for SHA256.
  key.resize(EVP_MAX_MD_SIZE);
  size_t length = 0;
  const bool done = EVP_Q_digest(LibcryptoContext(), name.c_str(), nullptr, message.data(), message.size(),
                                 key.data(), &length);
  key.resize(length);
  return done;
}

bool Hmac(const std::string& name, const KeyBytes& hmac_key, const KeyBytes& message, KeyBytes& key) {
  key.resize(EVP_MAX_MD_SIZE);
  size_t length = 0;
  // An empty vector may give a null pointer, which libcrypto can take for a key that wasn't set.
  // This byte supplies a valid address, and the length passed stays 0.
  const uint8_t no_key = 0;
  const bool done = EVP_Q_mac(LibcryptoContext(), "HMAC", nullptr, name.c_str(), nullptr,
                              hmac_key.empty() ? &no_key : hmac_key.data(), hmac_key.size(), message.data(),
                              message.size(), key.data(), key.size(), &length) != nullptr;
  key.resize(length);
  return done;
}

// Fills `key` to the size it already has, so callers must resize it first. The parameters only
// point at the secret and at `info`, which both last until the derive call is done.
bool RunKdf(const char* name, const char* digest, const char* secret_name, ByteSpan secret,
            const char* info_name, KeyBytes info, KeyBytes& key) {
  const std::unique_ptr<EVP_KDF, FreedBy<EVP_KDF_free>> kdf(EVP_KDF_fetch(LibcryptoContext(), name, nullptr));
  const std::unique_ptr<EVP_KDF_CTX, FreedBy<EVP_KDF_CTX_free>> context(EVP_KDF_CTX_new(kdf.get()));
  const OSSL_PARAM params[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(digest), 0),
      OSSL_PARAM_construct_octet_string(secret_name, const_cast<uint8_t*>(secret.data()), secret.size()),
      OSSL_PARAM_construct_octet_string(info_name, info.data(), info.size()), OSSL_PARAM_construct_end()};
  return EVP_KDF_derive(context.get(), key.data(), key.size(), params) > 0;
}

}  // namespace

int DeriveFromSecret(ByteSpan secret, std::u16string_view function, const KdfBufferList* parameters,
                     KeyBytes& key) {
  bool done = false;
  if (function == u"TRUNCATE") {
    // Copies the whole secret backwards, 01 02 03 into 03 02 01, and cuts nothing off here.
    key.assign(secret.rbegin(), secret.rend());
    done = true;
  } else if (function == u"HASH") {
    done = Hash(HashName(parameters), Message(secret, parameters), key);
  } else if (function == u"HMAC") {
    const KeyBytes hmac_key = Parameter(parameters, {KdfBuffer::kHmacKey});
    done = Hmac(HashName(parameters), hmac_key, Message(secret, parameters), key);
  } else if (function == u"TLS_PRF") {
    // The PRF has a single seed input, so label and seed are joined, label first. A hash named in
    // the list has no effect in this branch or the next.
    key.resize(48);
    done = RunKdf("TLS1-PRF", "MD5-SHA1", OSSL_KDF_PARAM_SECRET, secret, OSSL_KDF_PARAM_SEED,
                  Parameter(parameters, {KdfBuffer::kTlsPrfLabel, KdfBuffer::kTlsPrfSeed}), key);
  } else if (function == u"SP800_56A_CONCAT") {
    // One SHA-256 digest is 32 bytes, so a single round fills the key. Both sides must join these
    // fields in the same order to get the same key.
    key.resize(32);
    done =
        RunKdf("SSKDF", "SHA2-256", OSSL_KDF_PARAM_KEY, secret, OSSL_KDF_PARAM_INFO,
               Parameter(parameters, {KdfBuffer::kAlgorithmId, KdfBuffer::kPartyUInfo, KdfBuffer::kPartyVInfo,
                                      KdfBuffer::kSuppPubInfo, KdfBuffer::kSuppPrivInfo}),
               key);
  } else {
    return CryptoStatus::kNotSupported;
  }
  // A failed branch may already have resized or overwritten `key`, so its contents count only on
  // success.
  return done ? CryptoStatus::kSuccess : CryptoStatus::kInvalidParameter;
}

}  // namespace tarn::platform
