#include "vault/handle/options.h"

#include <algorithm>

#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/handle/handle_state.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kLeastCachedPages = 7;

int OutsideSpace(const VaultHandle& handle, uint64_t* bytes) {
  const VaultSpaceQuery& query = handle.space_query;
  if (query.get_free_space != nullptr) {
    const bool is_callbacks = handle.io_mode == IoMode::kCallbacks;
    const int64_t file = is_callbacks ? static_cast<const CallbackIo&>(*handle.io).file() : -1;
    return query.get_free_space(query.context, handle.name.c_str(), file, bytes);
  }
  if (handle.io_mode == IoMode::kMemory) return VaultOsMemoryFreeSpace(bytes);
  return IsOnDisk(handle) ? VaultOsDiskFreeSpace(handle.folder, bytes) : 0;
}

}  // namespace

int VaultCheckPageCacheSize(uint32_t bytes, uint32_t page_size) {
  return bytes / page_size < kLeastCachedPages + 1 ? int{VaultError::kInvalidParameter} : 0;
}

int VaultSetPageCacheSize(VaultHandle& handle, uint32_t bytes) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  const uint32_t page_size = handle.mount->container->page_size();
  if (int error = VaultCheckPageCacheSize(bytes, page_size)) return error;
  return VaultCacheSetCapacity(*handle.mount->cache, bytes / page_size - 1);
}

int VaultSetLabel(VaultHandle& handle, std::u16string_view label) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  if (handle.read_only) return VaultError::kReadOnly;
  if (!handle.mount->accessible) return VaultError::kInvalidPassword;
  VaultContainer& container = *handle.mount->container;
  if (int error = container.WriteHeader(
          [label](HeaderPage& header) { SetHeaderLabel(&header, label, kLabelUnits - 1); }))
    return error;
  return container.Barrier(BarrierPoint::kNone);
}

void VaultSetSpaceQuery(VaultHandle& handle, const VaultSpaceQuery& query) {
  handle.space_query = query;
}

int VaultQuerySpace(VaultHandle& handle, RoomToGrow room, VaultSpace* space) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  const BitmapCounts counts = VaultBitmapCounts(*handle.mount->bitmap);
  const uint64_t page_size = handle.mount->container->page_size();
  *space = {.total = counts.total * page_size,
            .free = counts.free * page_size,
            .minimum = counts.minimum * page_size,
            .maximum = counts.maximum * page_size};
  const bool is_asked =
      room == RoomToGrow::kAsked || (room == RoomToGrow::kIfEnabled && handle.space_query.is_enabled);
  if (!is_asked || (counts.maximum != 0 && counts.minimum >= counts.maximum)) return 0;
  uint64_t outside = 0;
  const int error = OutsideSpace(handle, &outside);
  if (space->maximum != 0)
    outside = std::min(outside, space->maximum - std::min(space->maximum, space->total));
  space->total += outside;
  space->free += outside;
  return error;
}

}  // namespace tarn::vault
