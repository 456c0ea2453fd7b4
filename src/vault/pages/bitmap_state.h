// What the bitmap consists of. For the .cpp files of this folder that begin with "bitmap".
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <functional>
#include <mutex>

#include "vault/pages/bitmap.h"

namespace tarn::vault {

struct BitmapOffset {
  enum : uint32_t { kSizeLog = 9, kMagic = 16, kFree = 24, kUncommitted = 28, kBits = 32 };
};

struct BitmapDamage {
  enum : uint16_t { kModule = 23, kBadChecksum = 353, kNotABitmapPage = 354 };
};

class VaultBitmap : public PageCheck {
 public:
  VaultBitmap(VaultContainer& of, uint32_t marker)
      : container(of),
        page_size(of.page_size()),
        group_size(4 * (page_size - kPageHeaderSize)),
        generation(marker) {}

  int AfterLoad(uint32_t number, PageView page, Change* change) override;
  void BeforeWrite(PageView page) override;

  uint32_t PageFor(uint32_t number) const {
    if (number < first_page) return 0;
    return first_page + (number - first_page) / (group_size + 1) * (group_size + 1);
  }
  bool IsBitmapPage(uint32_t number) const { return number >= first_page && PageFor(number) == number; }
  bool LooksLikeBitmapPage(PageView page) const;
  void MakeBitmapPage(PageView page) const;

  VaultContainer& container;
  VaultPageCache* cache = nullptr;
  const uint32_t page_size;
  const uint32_t group_size;  // pages that one bitmap page describes
  uint32_t first_page = 0;
  std::atomic<uint32_t> generation;
  StalePageHook stale_hook;
  std::function<bool(uint32_t)> may_be_torn;  // set while the container is recovered

  std::recursive_mutex lock;  // guards the counts and the bytes of all bitmap pages
  BitmapCounts counts;
  // The reserve, where pages are large: these have all their room on the disk, and only working copies use them.
  struct KeptPage {
    uint32_t number = 0;
    bool is_free = true;
  };
  std::vector<KeptPage> kept;

  KeptPage* FindKept(uint32_t number) {
    const auto place = std::find_if(kept.begin(), kept.end(),
                                    [number](const KeptPage& page) { return page.number == number; });
    return place != kept.end() ? &*place : nullptr;
  }
};

using BitmapLock = std::lock_guard<std::recursive_mutex>;

// One bitmap page and the pages it describes. The bitmap is locked while it lives.
class BitmapGroup {
 public:
  struct Totals {
    uint32_t free = 0;
    uint32_t committed = 0;
    uint32_t uncommitted = 0;
  };

  [[nodiscard]] int Open(VaultBitmap& bitmap, uint32_t start);

  const PageHold& page() const { return page_; }
  uint32_t First() const { return start_ + 1; }
  // The last group may be incomplete.
  uint32_t Count() const { return std::min(bitmap_->group_size, bitmap_->counts.total - start_ - 1); }

  PageUse Use(uint32_t index) const;
  // Keeps all counts.
  [[nodiscard]] int SetUse(uint32_t index, PageUse use);

  // The first free entry from `index` on, or Count().
  uint32_t FindFree(uint32_t index) const;

  Totals Recount() const;
  // Stores what was counted if the page says otherwise.
  [[nodiscard]] int Correct(const Totals& totals);

  // The container became longer: entries from `index` on are free, whatever an earlier, longer one left in them.
  [[nodiscard]] int Extend(uint32_t index);

 private:
  uint32_t WordAt(uint32_t index, uint32_t array) const {
    return BitmapOffset::kBits + array * (bitmap_->page_size - kPageHeaderSize) / 2 + index / 32 * 4;
  }
  uint32_t Word(uint32_t index, uint32_t array) const { return page_->Get<uint32_t>(WordAt(index, array)); }
  void SetBit(uint32_t index, uint32_t array, bool value);
  void AddTo(uint32_t field, int change);

  VaultBitmap* bitmap_ = nullptr;
  uint32_t start_ = 0;
  PageHold page_;
};

}  // namespace tarn::vault
