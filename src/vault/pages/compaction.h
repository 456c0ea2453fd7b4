// Moves a container's highest pages into free ones below, so that it can be made shorter. While it runs, users'
// transactions wait to begin; every batch is a commit of its own, so a crash loses nothing.
#pragma once

#include <optional>

#include "vault/base/progress.h"
#include "vault/pages/tx_manager.h"

namespace tarn::vault {

// False for a container that has a fixed size, or only a least one.
bool VaultMayShrink(const BitmapCounts& counts);

// The fewest pages that hold everything in use and the reserve; at least the container's minimum.
uint32_t VaultCompactionTarget(VaultBitmap& bitmap);

struct CompactionRequest {
  std::optional<uint32_t> target = {};  // pages that the container shall have; none = as few as possible
  bool yields = false;                  // ends as soon as a user's transaction wants to begin
  VaultProgress progress = {};
};

// kSharingViolation, and nothing happened, while a transaction runs or another compaction that doesn't yield. After
// kInterrupted the pages moved so far stay where they are.
[[nodiscard]] int VaultCompactTo(VaultTxManager& manager, const CompactionRequest& request);

}  // namespace tarn::vault
