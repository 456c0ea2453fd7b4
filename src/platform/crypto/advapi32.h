// The functions of "Advapi32.dll" for key containers and their random bytes. A container lives until it is deleted, at
// most as long as the process. All return 1, or 0 with the reason as the thread's last error.
#pragma once

#include <cstdint>

#include "platform/crypto/handles.h"

namespace tarn::platform {

struct CapiError {
  enum : int {
    kInvalidProvider = static_cast<int>(0x80090001),
    kInvalidKey = static_cast<int>(0x80090003),
    kContainerExists = static_cast<int>(0x8009000F),
    kNoContainer = static_cast<int>(0x80090016),
    kFailed = static_cast<int>(0x80090020),
  };
};

struct CapiFlag {
  enum : uint32_t { kNewKeySet = 0x8, kDeleteKeySet = 0x10, kMachineKeySet = 0x20 };
  enum : uint32_t { kExportable = 1 };  // of an imported key
};

constexpr uint32_t kProviderRsaFull = 1;

// Opens the container, or with kNewKeySet creates it; with kDeleteKeySet it is deleted, and no context comes back. The
// machine has containers of its own. A null provider name is the default one's.
int CryptAcquireContextA(CryptoHandle* context, const char* container, const char* provider, uint32_t type,
                         uint32_t flags);
int CryptReleaseContext(CryptoHandle context, uint32_t flags);
// Puts a private key into the context's container: a PRIVATEKEYBLOB of RSA.
int CryptImportKey(CryptoHandle context, const uint8_t* blob, uint32_t length, uint32_t flags,
                   CryptoHandle* key);
int CryptDestroyKey(CryptoHandle key);  // the handle; the container keeps its key
int CryptGenRandom(CryptoHandle context, uint32_t length, uint8_t* buffer);

}  // namespace tarn::platform
