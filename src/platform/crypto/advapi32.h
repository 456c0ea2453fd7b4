// The functions of "Advapi32.dll" for key containers and their random bytes. A container lives as long as the
// process. All return 1, or 0 with the reason as the thread's last error.
#pragma once

#include <cstdint>

#include "platform/crypto/handles.h"

namespace tarn::platform {

struct CapiError {
  enum : int {
    kInvalidProvider = static_cast<int>(0x80090001),
    kContainerExists = static_cast<int>(0x8009000F),
    kNoContainer = static_cast<int>(0x80090016),
    kFailed = static_cast<int>(0x80090020),
  };
};

struct CapiFlag {
  enum : uint32_t { kNewKeySet = 8 };
};

constexpr uint32_t kProviderRsaFull = 1;

// Opens the container, or with kNewKeySet creates it. A null provider name is the default one's.
int CryptAcquireContextA(CryptoHandle* context, const char* container, const char* provider, uint32_t type,
                         uint32_t flags);
int CryptReleaseContext(CryptoHandle context, uint32_t flags);
int CryptGenRandom(CryptoHandle context, uint32_t length, uint8_t* buffer);

}  // namespace tarn::platform
