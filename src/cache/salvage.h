// What a repair of the container leaves of the cached files. It puts zeros where it lost bytes; here they are missing again, so
// that the backend is asked for them, and nobody takes the zeros for the file's.
#pragma once

#include <vector>

#include "cache/settings.h"
#include "vault/storage/vault_storage.h"

namespace tarn {

// For an open container in which nothing moved since the repair.
[[nodiscard]] int DropLostData(vault::VaultStorage& vault, const CacheSettings& settings, int32_t block_size,
                               const std::vector<vault::LostData>& lost);

}  // namespace tarn
