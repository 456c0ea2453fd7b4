// The functions of "Bcrypt.dll": digests, HMACs, ciphers, key derivation and random bytes, the work done by
// libcrypto. The library reaches them only through the module table. All return a CryptoStatus.
//
// A provider stands for one algorithm; hashes and keys are made from it and need it no longer.
#pragma once

#include <cstdint>

#include "platform/crypto/handles.h"
#include "platform/crypto/status.h"

namespace tarn::platform {

struct BCryptFlag {
  enum : uint32_t {
    kUseSystemPreferredRng = 0x02,
    kHmac = 0x08,
    kReusable = 0x20,
  };
};

// Fills the buffer, or leaves it as it was. Only from the system's preferred source: no algorithm, flag 2.
int BCryptGenRandom(CryptoHandle algorithm, uint8_t* buffer, uint32_t length, uint32_t flags);

}  // namespace tarn::platform
