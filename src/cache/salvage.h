// What a repair of the container leaves of the cached files. It puts zeros where it lost bytes; here they are missing again, so
// that the backend is asked for them, and nobody takes the zeros for the file's.
#pragma once

#include <vector>

#include "cache/storage_file.h"

namespace tarn {

// For an open container in which nothing moved since the repair.
[[nodiscard]] int DropLostData(vault::VaultStorage& vault, const CacheSettings& settings,
                               const StoredCache& found, const std::vector<vault::LostData>& lost);

}  // namespace tarn
