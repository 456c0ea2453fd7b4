// What a repair of the container leaves of the cached files. It puts zeros where it lost bytes; here they are missing again, so
// that the backend is asked for them, and nobody takes the zeros for the file's.
#pragma once

#include "cache/blocks/storage_file.h"

namespace tarn {

// For the repair to leave (RepairRequest::lost_tag).
inline constexpr uint16_t kLostTag = 0x8004;

// Before anything else happens in an open container. Does nothing unless a repair left the tag on the root folder, and goes on
// where a crash ended it. kCorrupted when the repair itself hasn't come to its end.
[[nodiscard]] int DropLostData(vault::VaultStorage& vault, const CacheSettings& settings,
                               const StoredCache& found);
// For a repair: changes whose data file beside the container is gone. Without them the backend is asked again.
[[nodiscard]] int DropMissingData(vault::VaultStorage& vault, const CacheSettings& settings,
                                  const StoredCache& found);

}  // namespace tarn
