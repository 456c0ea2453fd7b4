// The size of an open container. Deleting makes room inside it; these make it shorter again.
#pragma once

#include "vault/base/progress.h"
#include "vault/handle/handle.h"

namespace tarn::vault {

// Gathers everything at the container's beginning and cuts off the rest. Files may be open, but nobody may be writing
// in them: then nothing happens, and `is_done` is false. One that `yields` ends with kInterrupted when somebody wants
// to work in the container.
[[nodiscard]] int VaultCompact(VaultHandle& handle, bool* is_done, const VaultProgress& progress = {},
                               bool yields = false);

// From then on what was deleted until now counts as free, and large pages of it take no room on the disk.
[[nodiscard]] int VaultFinishCommits(VaultHandle& handle);

// kVaultFull when what is in the container needs more; kSharingViolation while somebody writes.
[[nodiscard]] int VaultSetSize(VaultHandle& handle, uint64_t bytes, const VaultProgress& progress = {});

// From now on the container is never smaller or larger; 0 = no bound.
[[nodiscard]] int VaultSetSizeRange(VaultHandle& handle, uint64_t minimum, uint64_t maximum,
                                    const VaultProgress& progress = {});

}  // namespace tarn::vault
