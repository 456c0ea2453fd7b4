// Checks a container that nobody has open, and mends it: what can't be read any more is taken out of its folder or
// file, the rest stays, and every page that nothing refers to is free again.
#pragma once

#include <string>
#include <vector>

#include "vault/base/progress.h"
#include "vault/crypt/password.h"
#include "vault/handle/handle.h"
#include "vault/paths/tags.h"

namespace tarn::vault {

struct RepairRequest {
  std::u16string name = {};
  Password password = {};  // an encrypted container without the right one stays as it is: kInvalidPassword
  VaultCryptHooks crypt = {};  // for a cipher of the application's own
  VaultProgress progress = {};
  const VaultUserIoCallbacks* callbacks = nullptr;  // for a container behind them
  // For whoever takes no zeros for data: each file that loses some gets this tag, in the same transaction, and so does the
  // root folder with the first mend. They stay until somebody deletes them. 0 = none.
  uint16_t lost_tag = 0;
};

// kCorrupted, with nothing changed, when the root folder is lost.
[[nodiscard]] int VaultCheckAndRepair(const RepairRequest& request, bool* has_mended = nullptr);

// What the tag of a file says: bytes that read as zeros now, or that it has become shorter by.
struct LostData {
  uint64_t offset = 0;
  uint64_t length = 0;  // 0 = one of its alternate streams has lost something, and not the file
};
std::vector<LostData> VaultReadLostTag(TagBytes value);

}  // namespace tarn::vault
