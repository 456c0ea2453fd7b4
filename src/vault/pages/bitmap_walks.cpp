// What goes over the whole bitmap.

#include <cstring>

#include "vault/errors.h"
#include "vault/pages/bitmap_state.h"

namespace tarn::vault {

int VaultBitmapRecount(VaultBitmap& bitmap, const BitmapTables* tables, const VaultProgress& progress) {
  BitmapLock lock(bitmap.lock);
  BitmapCounts& counts = bitmap.counts;
  bitmap.kept.clear();
  uint32_t free = 0;
  uint32_t search_start = UINT32_MAX;
  counts.highest_used = bitmap.first_page;
  uint32_t number = 0;
  for (uint32_t start = bitmap.first_page; start + 1 < counts.total;
       start += bitmap.group_size + 1, ++number) {
    if (!progress.Tell(start, counts.total)) return VaultError::kInterrupted;
    BitmapGroup group;
    if (tables != nullptr) {
      PageHold fresh;
      if (int error = VaultCacheNewPage(*bitmap.cache, start, &fresh)) return error;
      bitmap.MakeBitmapPage(*fresh);
      std::memcpy(fresh->bytes() + BitmapOffset::kBits, tables->at(number).data(), bitmap.group_size / 8);
    }
    if (int error = group.Open(bitmap, start)) return error;
    BitmapGroup::Totals totals = group.Recount();
    if (int error = group.Correct(totals)) return error;
    // What a failed flush dropped may still be readable now, but not after the next power cut.
    if (bitmap.may_be_torn)
      if (int error = VaultCacheMarkDirty(group.page())) return error;
    free += totals.free;
    if (totals.free > 0) search_start = std::min(search_start, start);
    if (totals.committed > 0) counts.highest_used = start;
  }
  counts.free = free;
  counts.search_start = search_start == UINT32_MAX ? counts.highest_used : search_start;
  return progress.Tell(counts.total, counts.total) ? 0 : VaultError::kInterrupted;
}

int VaultBitmapForEachCommitted(VaultBitmap& bitmap, const std::function<int(const PageHold&, bool*)>& visit,
                                const VaultProgress& progress) {
  const uint32_t total = VaultBitmapCounts(bitmap).total;
  for (uint32_t number = bitmap.first_page + 1; number < total; ++number) {
    if (bitmap.IsBitmapPage(number)) continue;
    PageUse use;
    if (int error = VaultBitmapGetPageState(bitmap, number, &use)) return error;
    if (use != PageUse{.committed = true}) continue;
    if (!progress.Tell(number, total)) return VaultError::kInterrupted;
    PageHold page;
    if (int error = VaultCacheGetPage(*bitmap.cache, number, &page)) return error;
    bool changed = false;
    if (int error = visit(page, &changed)) return error;
    if (changed)
      if (int error = VaultCacheMarkDirty(page)) return error;
  }
  return progress.Tell(total, total) ? 0 : VaultError::kInterrupted;
}

int VaultBitmapFindLastUsed(VaultBitmap& bitmap, uint32_t* number) {
  BitmapLock lock(bitmap.lock);
  *number = 0;
  for (uint32_t start = bitmap.counts.highest_used;; start -= bitmap.group_size + 1) {
    BitmapGroup group;
    if (int error = group.Open(bitmap, start)) return error;
    for (uint32_t i = group.Count(); i-- > 0;) {
      if (!group.Use(i).committed) continue;
      if (!group.Use(i).uncommitted) *number = group.First() + i;
      return 0;
    }
    if (start == bitmap.first_page) return 0;
  }
}

}  // namespace tarn::vault
