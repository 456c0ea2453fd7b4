// Whether a user may read, write or execute an entry, as POSIX has it. Nobody is let through for who he is, not even
// user 0. The container itself lets everybody do everything: whoever serves it to others asks here.
#pragma once

#include <cstdint>
#include <string_view>

#include "vault/handle/handle.h"

namespace tarn::vault {

struct AccessRight {
  enum : uint32_t { kExecute = 1, kWrite = 2, kRead = 4 };
};

struct AccessQuestion {
  uint32_t rights = 0;  // all of them are needed
  uint32_t user = 0;
  uint32_t group = 0;
};

// Of the entry itself, or of the folder that it is in. Links at the end of the path are not followed.
[[nodiscard]] int VaultCheckAccess(VaultHandle& handle, std::u16string_view path,
                                   const AccessQuestion& question, bool of_folder, bool* allowed);

// Of every folder along the path, without the root, and then of the entry unless `only_folders`. Where a folder says
// no, nothing below it matters.
[[nodiscard]] int VaultCheckPathAccess(VaultHandle& handle, std::u16string_view path,
                                       const AccessQuestion& question, bool only_folders, bool* allowed);

}  // namespace tarn::vault
