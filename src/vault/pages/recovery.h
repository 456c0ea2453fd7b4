// Makes a container whole that was not closed. The commits that a slot names are applied once more, whatever
// the crash left of the first time; everything that was never committed is free again.
#pragma once

#include <cstdint>

#include "vault/pages/container.h"
#include "vault/pages/page_types.h"

namespace tarn::vault {

// Checks every chain before it changes anything. On an error the header still names the slots, and the next
// open starts anew; so it does after a crash in here.
[[nodiscard]] int VaultRecover(VaultContainer& container, const PageTypes& types);

// Only applies the commits: for a look at a container that stays as it is on the disk.
[[nodiscard]] int VaultReplay(VaultContainer& container, const PageTypes& types);

// A random open marker: not 0, and not this one.
[[nodiscard]] int DrawOpenMarker(uint32_t old_marker, uint32_t* marker);

}  // namespace tarn::vault
