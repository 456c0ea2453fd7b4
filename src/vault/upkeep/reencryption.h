// Writes a container's pages with another key. For keys.h: nobody works in the container meanwhile, and all of it is on
// the disk.
#pragma once

#include "vault/handle/handle_state.h"

namespace tarn::vault {

struct EncryptionChange {
  uint8_t mode = 0;
  VaultHash hash = {};
  PageCipherPtr cipher = nullptr;
};
[[nodiscard]] int VaultReencrypt(VaultHandle& handle, const EncryptionChange& change,
                                 const VaultProgress& progress);

}  // namespace tarn::vault
