// Checks a container that nobody has open, and mends it: what can't be read any more is taken out of its folder or
// file, the rest stays, and every page that nothing refers to is free again.
#pragma once

#include <string>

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

// kCorrupted, with nothing changed, when the root folder is lost.
[[nodiscard]] int VaultCheckAndRepair(const RepairRequest& request);

}  // namespace tarn::vault
