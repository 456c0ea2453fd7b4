#include "vault/handle/compaction.h"

#include <algorithm>

#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/pages/compaction.h"

namespace tarn::vault {

namespace {

// Everything that was written or deleted has its final place then, and counts as used or free.
int Settle(VaultHandle& handle) {
  if (int error = VaultEntryTableFlushAll(*handle.entries)) return error;
  return VaultTxManagerFinishCommits(*handle.mount->transactions);
}

int CheckOpen(const VaultHandle& handle) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  if (handle.read_only) return VaultError::kReadOnly;
  return handle.mount->accessible ? 0 : int{VaultError::kInvalidPassword};
}

int SetPageCount(VaultHandle& handle, uint32_t count, const VaultProgress& progress) {
  VaultBitmap& bitmap = *handle.mount->bitmap;
  const uint32_t total = VaultBitmapCounts(bitmap).total;
  if (count > total) return VaultBitmapResize(bitmap, count, progress);
  if (count == total) return 0;
  if (int error = Settle(handle)) return error;
  if (VaultCompactionTarget(bitmap) > count) return VaultError::kVaultFull;
  if (int error = VaultCompactTo(*handle.mount->transactions, {.target = count, .progress = progress}))
    return error;
  return VaultBitmapCounts(bitmap).total > count ? int{VaultError::kVaultFull} : 0;
}

int WriteCounts(VaultHandle& handle) {
  const BitmapCounts counts = VaultBitmapCounts(*handle.mount->bitmap);
  VaultContainer& container = *handle.mount->container;
  if (int error =
          container.WriteHeader([&counts](HeaderPage& header) { StoreBitmapCounts(counts, &header); }))
    return error;
  return container.Barrier(BarrierPoint::kNone);
}

}  // namespace

int VaultCompact(VaultHandle& handle, bool* is_done, const VaultProgress& progress, bool yields) {
  *is_done = false;
  if (int error = CheckOpen(handle)) return error;
  EntryOperation operation(*handle.entries);
  if (int error = operation.error()) return error;
  if (int error = Settle(handle)) return error;
  VaultBitmap& bitmap = *handle.mount->bitmap;
  const uint32_t target = VaultCompactionTarget(bitmap);
  if (target < VaultBitmapCounts(bitmap).total) {
    VaultProgress compacting = progress;
    compacting.operation = VaultProgress::kCompact;
    const int error = VaultCompactTo(*handle.mount->transactions, {.yields = yields, .progress = compacting});
    // Somebody works, or still reads a page at the end that was deleted meanwhile.
    if (error == VaultError::kSharingViolation || error == VaultError::kVaultFull) return 0;
    if (error != 0) return error;
  }
  *is_done = VaultBitmapCounts(bitmap).total <= target;
  return 0;
}

int VaultFinishCommits(VaultHandle& handle) {
  if (int error = CheckOpen(handle)) return error;
  EntryOperation operation(*handle.entries);
  if (int error = operation.error()) return error;
  const AutoCompaction::Hold hold(*handle.compaction);  // what it moves is there twice
  if (int error = VaultTxManagerFinishCommits(*handle.mount->transactions)) return error;
  for (bool may_have_room = true; may_have_room;)
    VaultBitmapGiveBackRoom(*handle.mount->bitmap, false, &may_have_room);
  return 0;
}

int VaultSetSize(VaultHandle& handle, uint64_t bytes, const VaultProgress& progress) {
  if (int error = CheckOpen(handle)) return error;
  EntryOperation operation(*handle.entries);
  if (int error = operation.error()) return error;
  const AutoCompaction::Hold hold(*handle.compaction);
  const uint64_t count = bytes / handle.mount->container->page_size();
  if (count > MostPages(handle.mount->container->page_size())) return VaultError::kInvalidParameter;
  VaultProgress resizing = progress;
  resizing.operation = VaultProgress::kSetSize;
  if (int error = SetPageCount(handle, static_cast<uint32_t>(count), resizing)) return error;
  return WriteCounts(handle);
}

int VaultSetSizeRange(VaultHandle& handle, uint64_t minimum, uint64_t maximum,
                      const VaultProgress& progress) {
  if (int error = CheckOpen(handle)) return error;
  EntryOperation operation(*handle.entries);
  if (int error = operation.error()) return error;
  const AutoCompaction::Hold hold(*handle.compaction);
  const uint32_t page_size = handle.mount->container->page_size();
  const uint64_t least = minimum / page_size;
  const uint64_t most = maximum / page_size;
  if (std::max(least, most) > MostPages(page_size) || (least != 0 && most != 0 && most < least))
    return VaultError::kInvalidParameter;
  VaultBitmap& bitmap = *handle.mount->bitmap;
  const BitmapCounts old = VaultBitmapCounts(bitmap);
  uint64_t count = old.total;
  if (most != 0) count = std::min(count, most);
  count = std::max(count, least);
  VaultProgress resizing = progress;
  resizing.operation = VaultProgress::kSetSize;
  const auto set_bounds = [&] {
    VaultBitmapSetBounds(bitmap, static_cast<uint32_t>(least), static_cast<uint32_t>(most));
  };
  if (count > old.total) set_bounds();  // the old ones may not allow it
  if (int error = SetPageCount(handle, static_cast<uint32_t>(count), resizing)) {
    VaultBitmapSetBounds(bitmap, old.minimum, old.maximum);
    return error;
  }
  set_bounds();
  return WriteCounts(handle);
}

}  // namespace tarn::vault
