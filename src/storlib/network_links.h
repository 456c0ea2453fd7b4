// Network mounting points: links named "drive;server;share", and the shares of this machine that some of them have.
// Such a share shows the volume through a second, hidden link. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <string>

#include "storlib/links.h"

namespace tarn {

// `flags` are those of StorLibAddMountingPoint. A missing server is this machine; `name` becomes the full one. An older
// link of that name goes first, and a share that exists is replaced.
[[nodiscard]] bool StorLibCreateNetworkSymLink(uint32_t storage, const StorLibScope& scope, uint32_t flags,
                                               std::u16string* name);
uint32_t StorLibNetworkOptionsOf(uint32_t link_flags);  // as a mounting point has them

std::u16string StorLibMakeShareLinkName(const std::u16string& share);  // of the hidden link
[[nodiscard]] bool StorLibCreateShare(const std::u16string& link, const std::u16string& share,
                                      bool read_only);
[[nodiscard]] bool StorLibDeleteShare(const std::u16string& share);
void StorLibRemoveShare(uint32_t storage, const StorLibScope& scope, const std::u16string& share);  // both

// Takes a name away from whatever storage it leads to; a network name goes by its drive.
bool StorLibRemoveExistingMountingPoint(const StorLibScope& scope, const std::u16string& name);

}  // namespace tarn
