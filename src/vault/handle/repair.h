// Checks a container that nobody has open, and mends it: what can't be read any more is taken out of its folder or
// file, the rest stays, and every page that nothing refers to is free again.
#pragma once

#include <string>
#include <vector>

#include "vault/base/progress.h"
#include "vault/crypt/password.h"
#include "vault/handle/handle.h"

namespace tarn::vault {

struct RepairRequest {
  std::u16string name = {};
  Password password = {};  // an encrypted container without the right one stays as it is: kInvalidPassword
  VaultCryptHooks crypt = {};  // for a cipher of the application's own
  VaultProgress progress = {};
  const VaultUserIoCallbacks* callbacks = nullptr;  // for a container behind them
};

// Bytes of a file that reads as zeros now, or that has become shorter.
struct LostData {
  uint32_t entry = 0;      // as VaultSearchData names the file
  bool in_stream = false;  // one of its alternate streams has lost something: the range is not the file's
  uint64_t offset = 0;
  uint64_t length = 0;
};

struct RepairReport {
  bool has_mended = false;
  std::vector<LostData> lost = {};
};

// kCorrupted, with nothing changed, when the root folder is lost.
[[nodiscard]] int VaultCheckAndRepair(const RepairRequest& request, RepairReport* report = nullptr);

}  // namespace tarn::vault
