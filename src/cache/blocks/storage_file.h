// The container of a cache as a file: where it is, whether it is ours, opened or made.
//
//   StoredCache found;
//   if (int error = OpenStorage(vault, settings, key, &found)) return error;
//   if (found.has_other_form && nothing in it is needed)
//     error = RecreateStorage(vault, settings, key, &found);
//
// Only RecreateStorage deletes anything. A container that is refused stays as it was.
#pragma once

#include <cstdint>
#include <string>

#include "cache/base/settings.h"
#include "vault/storage/vault_storage.h"

namespace tarn {

std::u16string StorageFileName(const CacheSettings& settings);
// Makes the folder, with all above it. kLocationIsFile when something else has its name.
[[nodiscard]] int PrepareStorageLocation(const CacheSettings& settings);

// For a closed container: how the cache's own are made and opened.
void ConfigureStorage(vault::VaultStorage& vault, const CacheSettings& settings, const std::u16string& key);

struct StoredCache {
  int32_t block_size = 0;
  bool has_data_files = false;    // the blocks' bytes lie beside it
  bool lacks_encryption = false;  // although there is a key
  bool has_other_form = false;    // than the settings want: any of these
};

// Opens it, or makes it if there is none. The form is what the container has.
[[nodiscard]] int OpenStorage(vault::VaultStorage& vault, const CacheSettings& settings,
                              const std::u16string& key, StoredCache* found);
// In place of the one that is open, with everything in it.
[[nodiscard]] int RecreateStorage(vault::VaultStorage& vault, const CacheSettings& settings,
                                  const std::u16string& key, StoredCache* made);

}  // namespace tarn
