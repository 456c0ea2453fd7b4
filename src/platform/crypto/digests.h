// The provider of a digest or of its HMAC, from which hashes are made and keys derived.
#pragma once

#include "platform/crypto/libcrypto.h"
#include "platform/crypto/providers.h"

namespace tarn::platform {

struct DigestProvider : AlgorithmProvider {
  Digest digest;
  bool is_hmac = false;
};

}  // namespace tarn::platform
