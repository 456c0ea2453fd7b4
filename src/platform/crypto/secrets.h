// Keys out of shared secrets, for BCryptDeriveKey and NCryptDeriveKey.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/crypto/key_bytes.h"

namespace tarn::platform {

// What a derivation is told besides the secret.
struct KdfBuffer {
  enum Type : uint32_t {
    kHashAlgorithm = 0,  // its name in UTF-16
    kSecretPrepend = 1,
    kSecretAppend = 2,
    kHmacKey = 3,
    kTlsPrfLabel = 4,
    kTlsPrfSeed = 5,
    kAlgorithmId = 8,
    kPartyUInfo = 9,
    kPartyVInfo = 10,
    kSuppPubInfo = 11,
    kSuppPrivInfo = 12,
  };
  uint32_t length;
  uint32_t type;
  const void* data;
};

struct KdfBufferList {
  uint32_t version;  // 0
  uint32_t count;
  const KdfBuffer* buffers;
};

// Functions: HASH and HMAC (with SHA-1 unless told otherwise), TLS_PRF of TLS 1.0, SP800_56A_CONCAT (with
// SHA-256), and TRUNCATE, the secret itself, the least significant byte first. The list may be null.
int DeriveFromSecret(std::span<const uint8_t> secret, std::u16string_view function,
                     const KdfBufferList* parameters, KeyBytes& key);

}  // namespace tarn::platform
