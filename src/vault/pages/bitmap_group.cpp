#include "vault/pages/bitmap_state.h"

namespace tarn::vault {

int BitmapGroup::Open(VaultBitmap& bitmap, uint32_t start) {
  bitmap_ = &bitmap;
  start_ = start;
  if (int error = VaultCacheGetPage(*bitmap.cache, start, &page_)) return error;
  if (!bitmap.LooksLikeBitmapPage(*page_))
    return bitmap.container.ReportDamage(BitmapDamage::kModule, BitmapDamage::kNotABitmapPage, start);
  VaultCachePrefer(page_, bitmap.group_size / 2);
  return 0;
}

PageUse BitmapGroup::Use(uint32_t index) const {
  uint32_t bit = 1u << (index % 32);
  return {(Word(index, 0) & bit) != 0, (Word(index, 1) & bit) != 0};
}

int BitmapGroup::SetUse(uint32_t index, PageUse use) {
  PageUse old = Use(index);
  BitmapCounts& counts = bitmap_->counts;
  bool was_free = old == PageUse{};
  bool is_free = use == PageUse{};
  if (was_free && !is_free) {
    AddTo(BitmapOffset::kFree, -1);
    counts.free -= counts.free > 0;
    counts.highest_used = std::max(counts.highest_used, start_);
  }
  if (!was_free && is_free) {
    AddTo(BitmapOffset::kFree, 1);
    ++counts.free;
    counts.search_start = std::min(counts.search_start, start_);
  }
  if (was_free != is_free)
    if (VaultBitmap::KeptPage* const kept = bitmap_->FindKept(First() + index)) kept->is_free = is_free;
  if (old.uncommitted != use.uncommitted) AddTo(BitmapOffset::kUncommitted, use.uncommitted ? 1 : -1);
  SetBit(index, 0, use.committed);
  SetBit(index, 1, use.uncommitted);
  if (int error = VaultCacheMarkRangeDirty(page_, WordAt(index, 0), 4)) return error;
  return VaultCacheMarkRangeDirty(page_, WordAt(index, 1), 4);
}

uint32_t BitmapGroup::FindFree(uint32_t index) const {
  uint32_t count = Count();
  while (index < count) {
    uint32_t taken = (Word(index, 0) | Word(index, 1)) >> (index % 32);
    uint32_t passed = static_cast<uint32_t>(std::countr_one(taken));
    if (passed < 32 - index % 32) return std::min(index + passed, count);
    index += 32 - index % 32;
  }
  return count;
}

BitmapGroup::Totals BitmapGroup::Recount() const {
  Totals totals;
  uint32_t count = Count();
  for (uint32_t index = 0; index < count; index += 32) {
    uint32_t valid = count - index < 32 ? (1u << (count - index)) - 1 : ~0u;
    uint32_t committed = Word(index, 0) & valid;
    uint32_t uncommitted = Word(index, 1) & valid;
    totals.free += static_cast<uint32_t>(std::popcount(~(committed | uncommitted) & valid));
    totals.committed += static_cast<uint32_t>(std::popcount(committed));
    totals.uncommitted += static_cast<uint32_t>(std::popcount(uncommitted));
  }
  return totals;
}

int BitmapGroup::Correct(const Totals& totals) {
  if (page_->Get<uint32_t>(BitmapOffset::kFree) == totals.free &&
      page_->Get<uint32_t>(BitmapOffset::kUncommitted) == totals.uncommitted)
    return 0;
  page_->Set(BitmapOffset::kFree, totals.free);
  page_->Set(BitmapOffset::kUncommitted, totals.uncommitted);
  return VaultCacheMarkRangeDirty(page_, 0, kPageHeaderSize);
}

int BitmapGroup::Extend(uint32_t from) {
  bool was_clean = true;
  for (uint32_t index = from; index < Count(); index += 32 - index % 32) {
    if ((Word(index, 0) | Word(index, 1)) >> (index % 32) == 0) continue;
    was_clean = false;
    const uint32_t end = std::min(index + 32 - index % 32, Count());
    for (uint32_t stale = index; stale < end; ++stale) {
      SetBit(stale, 0, false);
      SetBit(stale, 1, false);
    }
  }
  if (!was_clean) {
    if (int error = VaultCacheMarkDirty(page_)) return error;
    return Correct(Recount());
  }
  AddTo(BitmapOffset::kFree, static_cast<int>(Count() - from));
  return VaultCacheMarkRangeDirty(page_, 0, kPageHeaderSize);
}

void BitmapGroup::SetBit(uint32_t index, uint32_t array, bool value) {
  uint32_t bit = 1u << (index % 32);
  uint32_t word = Word(index, array);
  page_->Set(WordAt(index, array), value ? word | bit : word & ~bit);
}

void BitmapGroup::AddTo(uint32_t field, int change) {
  uint32_t value = page_->Get<uint32_t>(field);
  if (value > 0 || change > 0) page_->Set(field, value + static_cast<uint32_t>(change));
}

}  // namespace tarn::vault
