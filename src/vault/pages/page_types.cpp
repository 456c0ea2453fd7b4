#include "vault/pages/page_types.h"

#include <cstring>

namespace tarn::vault {

bool IsOfKind(uint8_t page_type, uint8_t kind) {
  page_type &= PageType::kMask;
  if (kind == kAnyDataPage) return page_type >= PageType::kData && page_type <= PageType::kDataIndex;
  return page_type == (kind & PageType::kMask);
}

int CommitWork::SetUse(uint32_t number, PageUse use) {
  // A seal can reach the disk before the container's new length. What its commit needs is there then (JournalReader), but not
  // what it had taken and gave back.
  if (is_replay && !use.committed && number >= VaultBitmapContainer(bitmap).page_count()) return 0;
  bool committed_changed = false;
  if (int error = VaultBitmapSetPageState(bitmap, number, use, &committed_changed)) return error;
  if (committed_changed || is_replay) bitmap_pages.insert(VaultBitmapPageFor(bitmap, number));
  return 0;
}

int CommitWork::Write(const PageHold& page) {
  changed_pages.push_back(page.number());
  // What can be read may differ from what the disk holds, so a replay writes all of it.
  return is_replay ? VaultCacheMarkDirty(page) : 0;
}

int FixStalePage(const PageTypes& types, uint32_t page_size, PageView page, PageCheck::Change* change) {
  if (page.State() == PageState::kCopy) {
    std::memset(page.bytes(), 0, page_size);
    *change = PageCheck::Change::kAll;
  } else if (const VaultPageTypeDescriptor* type = types[page.Type()]) {
    if (type->FixStale(page)) *change = PageCheck::Change::kAll;
  }
  page.SetState(PageState::kNone);
  return 0;
}

}  // namespace tarn::vault
