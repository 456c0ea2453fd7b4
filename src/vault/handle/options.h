// How an open container behaves, and what room it has.
#pragma once

#include <cstdint>
#include <string_view>

#include "vault/handle/handle.h"

namespace tarn::vault {

// At least 8 pages, or kInvalidParameter.
[[nodiscard]] int VaultCheckPageCacheSize(uint32_t bytes, uint32_t page_size);
[[nodiscard]] int VaultSetPageCacheSize(VaultHandle& handle, uint32_t bytes);

// The first 127 units of it.
[[nodiscard]] int VaultSetLabel(VaultHandle& handle, std::u16string_view label);

// Who knows how much room a container has to grow. Without a function the disk that it lies on is asked, or the
// system's memory.
struct VaultSpaceQuery {
  bool is_enabled = false;
  void* context = nullptr;
  // Gets the container's name and, where callbacks hold it, the file that they opened; else -1.
  int (*get_free_space)(void* context, const char16_t* name, int64_t file, uint64_t* bytes) = nullptr;
};
void VaultSetSpaceQuery(VaultHandle& handle, const VaultSpaceQuery& query);

struct VaultSpace {
  uint64_t total = 0;  // bytes, as far as the container can grow
  uint64_t free = 0;
  uint64_t minimum = 0;  // 0 = no bound
  uint64_t maximum = 0;
};
enum class RoomToGrow { kIgnored, kIfEnabled, kAsked };
// After an error of the query the container's own numbers are there all the same.
[[nodiscard]] int VaultQuerySpace(VaultHandle& handle, RoomToGrow room, VaultSpace* space);

}  // namespace tarn::vault
