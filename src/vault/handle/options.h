// How an open container behaves, and what room it has.
#pragma once

#include <cstdint>
#include <string_view>

#include "vault/handle/handle.h"

namespace tarn::vault {

// At least 8 pages, or kInvalidParameter.
[[nodiscard]] int VaultSetPageCacheSize(VaultHandle& handle, uint32_t bytes);

// The first 127 units of it.
[[nodiscard]] int VaultSetLabel(VaultHandle& handle, std::u16string_view label);

struct VaultSpace {
  uint64_t total = 0;  // bytes, as far as the container can grow
  uint64_t free = 0;
  uint64_t minimum = 0;  // 0 = no bound
  uint64_t maximum = 0;
};
// With `may_grow`, what the disk has free counts too.
[[nodiscard]] int VaultQuerySpace(VaultHandle& handle, bool may_grow, VaultSpace* space);

}  // namespace tarn::vault
