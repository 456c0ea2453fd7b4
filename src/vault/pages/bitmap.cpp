#include "vault/pages/bitmap.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <mutex>

#include "netlib/crypto/primitives/crc32.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

struct BitmapOffset {
  enum : uint32_t { kSizeLog = 9, kMagic = 16, kFree = 24, kUncommitted = 28, kBits = 32 };
};
constexpr uint8_t kMagic[8] = {'-', 'V', 'r', 'a', 's', 'k', '6', '-'};

constexpr uint32_t kUncheckedPage = 4031;  // stands in place of a checksum on pages that have none
constexpr uint8_t kThisModule = 23;
constexpr uint16_t kBadChecksum = 353;
constexpr uint16_t kNotABitmapPage = 354;

uint32_t Checksum(const uint8_t* bytes, size_t length) {
  return ~crypto::Crc32(~0u, bytes, length);
}

bool IsZero(const uint8_t* bytes, uint32_t length) {
  return std::all_of(bytes, bytes + length, [](uint8_t byte) { return byte == 0; });
}

}  // namespace

bool IsPageIntact(PageView page, uint32_t page_size) {
  const uint32_t stored = page.Checksum();
  if (stored == kUncheckedPage) return true;
  page.Set<uint32_t>(PageOffset::kChecksum, 0);
  bool intact =
      stored == Checksum(page.bytes(), page_size) || stored == Checksum(page.bytes() + 4, page_size - 4);
  page.Set(PageOffset::kChecksum, stored);
  return intact;
}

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
  bool LooksLikeBitmapPage(PageView page) const {
    return page.TypeByte() == PageType::kBitmap &&
           page.bytes()[BitmapOffset::kSizeLog] == std::countr_zero(page_size) &&
           std::memcmp(page.bytes() + BitmapOffset::kMagic, kMagic, sizeof kMagic) == 0;
  }
  void MakeBitmapPage(PageView page) const;
  void DropUncommitted(PageView page) const;
  bool Mend(uint32_t number, PageView page) const;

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
};

int VaultBitmap::AfterLoad(uint32_t number, PageView page, Change* change) {
  if (!IsPageIntact(page, page_size)) {
    bool accepted = may_be_torn && (IsBitmapPage(number) ? Mend(number, page) : may_be_torn(number));
    if (!accepted) return container.ReportDamage(kThisModule, kBadChecksum, number);
    *change = Change::kAllMustBeWritten;
  }
  if (page.Generation() != 0 && page.Generation() != generation) {
    Change stale = Change::kHeader;
    if (IsBitmapPage(number)) {
      DropUncommitted(page);
      stale = Change::kAll;
    } else if (stale_hook) {
      if (int error = stale_hook(page, &stale)) return error;
    }
    *change = std::max(*change, stale);
  }
  if (page.Generation() != generation) *change = std::max(*change, Change::kHeader);
  page.SetGeneration(generation);
  return 0;
}

void VaultBitmap::BeforeWrite(PageView page) {
  page.Set<uint32_t>(PageOffset::kChecksum, 0);
  page.Set(PageOffset::kChecksum, Checksum(page.bytes(), page_size));
}

void VaultBitmap::MakeBitmapPage(PageView page) const {
  std::memset(page.bytes(), 0, page_size);
  page.SetGeneration(generation);
  page.SetTypeByte(PageType::kBitmap);
  page.bytes()[BitmapOffset::kSizeLog] = static_cast<uint8_t>(std::countr_zero(page_size));
  std::memcpy(page.bytes() + BitmapOffset::kMagic, kMagic, sizeof kMagic);
}

void VaultBitmap::DropUncommitted(PageView page) const {
  uint32_t array = (page_size - kPageHeaderSize) / 2;
  std::memset(page.bytes() + BitmapOffset::kBits + array, 0, array);
  page.Set<uint32_t>(BitmapOffset::kUncommitted, 0);
}

// A crash tears bitmap pages, since they are changed in place. The committed bits of a torn one are right but
// for those that a replayed commit sets again; one that never arrived describes no committed page yet.
bool VaultBitmap::Mend(uint32_t, PageView page) const {
  if (IsZero(page.bytes(), kSectorSize))
    MakeBitmapPage(page);
  else if (LooksLikeBitmapPage(page))
    DropUncommitted(page);
  else
    return false;
  return true;
}

namespace {

using Lock = std::lock_guard<std::recursive_mutex>;

// One bitmap page and the pages it describes. The bitmap is locked while it lives.
class Group {
 public:
  [[nodiscard]] int Open(VaultBitmap& bitmap, uint32_t start) {
    bitmap_ = &bitmap;
    start_ = start;
    if (int error = VaultCacheGetPage(*bitmap.cache, start, &page_)) return error;
    if (!bitmap.LooksLikeBitmapPage(*page_))
      return bitmap.container.ReportDamage(kThisModule, kNotABitmapPage, start);
    VaultCachePrefer(page_, bitmap.group_size / 2);
    return 0;
  }

  uint32_t start() const { return start_; }
  uint32_t First() const { return start_ + 1; }
  // The last group may be incomplete.
  uint32_t Count() const { return std::min(bitmap_->group_size, bitmap_->counts.total - start_ - 1); }
  const PageHold& page() const { return page_; }

  PageUse Use(uint32_t index) const {
    uint32_t bit = 1u << (index % 32);
    return {(Word(index, 0) & bit) != 0, (Word(index, 1) & bit) != 0};
  }

  // The first free entry from `index` on, or Count().
  uint32_t FindFree(uint32_t index) const {
    uint32_t count = Count();
    while (index < count) {
      uint32_t taken = (Word(index, 0) | Word(index, 1)) >> (index % 32);
      uint32_t passed = static_cast<uint32_t>(std::countr_one(taken));
      if (passed < 32 - index % 32) return std::min(index + passed, count);
      index += 32 - index % 32;
    }
    return count;
  }

  [[nodiscard]] int SetUse(uint32_t index, PageUse use) {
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
    if (old.uncommitted != use.uncommitted) AddTo(BitmapOffset::kUncommitted, use.uncommitted ? 1 : -1);
    SetBit(index, 0, use.committed);
    SetBit(index, 1, use.uncommitted);
    if (int error = VaultCacheMarkRangeDirty(page_, WordAt(index, 0), 4)) return error;
    return VaultCacheMarkRangeDirty(page_, WordAt(index, 1), 4);
  }

  struct Totals {
    uint32_t free = 0;
    uint32_t committed = 0;
    uint32_t uncommitted = 0;
  };
  Totals Recount() const {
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

  // Stores what was counted if the page says otherwise.
  [[nodiscard]] int Correct(const Totals& totals) {
    if (page_->Get<uint32_t>(BitmapOffset::kFree) == totals.free &&
        page_->Get<uint32_t>(BitmapOffset::kUncommitted) == totals.uncommitted)
      return 0;
    page_->Set(BitmapOffset::kFree, totals.free);
    page_->Set(BitmapOffset::kUncommitted, totals.uncommitted);
    return VaultCacheMarkRangeDirty(page_, 0, kPageHeaderSize);
  }

  // Entries that the container just got are free, whatever an earlier, longer one left in their bits.
  [[nodiscard]] int Clear(uint32_t from) {
    for (uint32_t index = from; index < Count(); ++index) {
      if (Use(index) == PageUse{}) continue;
      SetBit(index, 0, false);
      SetBit(index, 1, false);
    }
    if (int error = VaultCacheMarkDirty(page_)) return error;
    return Correct(Recount());
  }

 private:
  uint32_t WordAt(uint32_t index, uint32_t array) const {
    return BitmapOffset::kBits + array * (bitmap_->page_size - kPageHeaderSize) / 2 + index / 32 * 4;
  }
  uint32_t Word(uint32_t index, uint32_t array) const { return page_->Get<uint32_t>(WordAt(index, array)); }
  void SetBit(uint32_t index, uint32_t array, bool value) {
    uint32_t bit = 1u << (index % 32);
    uint32_t word = Word(index, array);
    page_->Set(WordAt(index, array), value ? word | bit : word & ~bit);
  }
  void AddTo(uint32_t field, int change) {
    uint32_t value = page_->Get<uint32_t>(field);
    if (value > 0 || change > 0) page_->Set(field, value + static_cast<uint32_t>(change));
  }

  VaultBitmap* bitmap_ = nullptr;
  uint32_t start_ = 0;
  PageHold page_;
};

// Makes room for that many more described pages, all free.
int Grow(VaultBitmap& bitmap, uint32_t count, const VaultProgress& progress = {}) {
  if (count == 0) return 0;
  const uint32_t old_total = bitmap.counts.total;
  uint64_t end = old_total;
  for (uint32_t left = count; left > 0;) {
    uint64_t in_group = (end - bitmap.first_page) % (bitmap.group_size + 1);
    if (in_group == 0) ++end, in_group = 1;
    uint32_t step = static_cast<uint32_t>(std::min<uint64_t>(left, bitmap.group_size + 1 - in_group));
    end += step;
    left -= step;
  }
  if (end > UINT32_MAX || (bitmap.counts.maximum != 0 && end > bitmap.counts.maximum))
    return VaultError::kVaultFull;
  const uint32_t total = static_cast<uint32_t>(end);
  if (int error = bitmap.container.SetPageCount(total)) return error;
  bitmap.counts.total = total;
  bitmap.counts.free += count;
  const uint32_t first_group = bitmap.PageFor(old_total);
  bitmap.counts.search_start = std::min(bitmap.counts.search_start, first_group);
  for (uint32_t start = first_group; start < total; start += bitmap.group_size + 1) {
    if (start >= old_total) {
      PageHold fresh;
      if (int error = VaultCacheNewPage(*bitmap.cache, start, &fresh)) return error;
      bitmap.MakeBitmapPage(*fresh);
    }
    Group group;
    if (int error = group.Open(bitmap, start)) return error;
    if (int error = group.Clear(start >= old_total ? 0 : old_total - group.First())) return error;
    progress.Tell(std::min(start + bitmap.group_size + 1, total) - old_total, total - old_total);
  }
  return 0;
}

// Hands out free pages, lowest first, until enough are taken or only `keep` are left.
int Claim(VaultBitmap& bitmap, uint32_t keep, uint32_t* count, const std::function<int(uint32_t)>& take) {
  BitmapCounts& counts = bitmap.counts;
  for (uint32_t start = counts.search_start; start < counts.total; start += bitmap.group_size + 1) {
    Group group;
    if (int error = group.Open(bitmap, start)) return error;
    for (uint32_t i = group.FindFree(0); i < group.Count(); i = group.FindFree(i + 1)) {
      if (*count == 0 || counts.free <= keep) return 0;
      if (int error = group.SetUse(i, {.uncommitted = true})) return error;
      if (int error = take(group.First() + i)) {
        int undone = group.SetUse(i, {});
        return undone != 0 ? undone : error;
      }
      --*count;
    }
    if (*count == 0) return 0;
    counts.search_start = std::max(counts.search_start, start + bitmap.group_size + 1);
  }
  counts.free = 0;  // the walk saw every group: the header had promised too much
  return 0;
}

int AllocateSome(VaultBitmap& bitmap, uint32_t count, bool may_use_reserve,
                 const std::function<int(uint32_t)>& take) {
  Lock lock(bitmap.lock);
  BitmapCounts& counts = bitmap.counts;
  while (count > 0) {
    uint32_t keep = may_use_reserve ? 0 : std::min(counts.reserve, counts.free);
    uint32_t available = counts.free - keep;
    if (count > available)
      if (int error = Grow(bitmap, count - available)) return error;
    if (int error = Claim(bitmap, keep, &count, take)) return error;
  }
  return 0;
}

int OpenPage(VaultBitmap& bitmap, uint32_t number, Group* group) {
  bool described = number > bitmap.first_page && number < bitmap.counts.total && !bitmap.IsBitmapPage(number);
  if (!described) return VaultError::kCorrupted;
  return group->Open(bitmap, bitmap.PageFor(number));
}

int Shrink(VaultBitmap& bitmap, uint32_t total) {
  BitmapCounts& counts = bitmap.counts;
  const uint32_t last_group = bitmap.PageFor(total - 1);
  uint32_t free = 0;
  for (uint32_t start = last_group; start < counts.total; start += bitmap.group_size + 1) {
    Group group;
    if (int error = group.Open(bitmap, start)) return error;
    uint32_t kept = start == last_group ? total - group.First() : 0;
    for (uint32_t i = kept; i < group.Count(); ++i)
      if (group.Use(i) != PageUse{}) return VaultError::kVaultFull;
    free += group.Count() - kept;
  }
  if (int error = bitmap.container.SetPageCount(total)) return error;
  counts.total = total;
  counts.free -= std::min(free, counts.free);
  counts.highest_used = std::min(counts.highest_used, last_group);
  counts.search_start = std::min(counts.search_start, last_group);
  VaultCacheDropFrom(*bitmap.cache, total);
  Group group;
  if (int error = group.Open(bitmap, last_group)) return error;
  return group.Correct(group.Recount());
}

}  // namespace

void DeleteBitmap::operator()(VaultBitmap* bitmap) const {
  delete bitmap;
}

BitmapOwner VaultBitmapStart(VaultContainer& container, uint32_t generation) {
  BitmapOwner bitmap(new VaultBitmap(container, generation));
  HeaderPage header = container.Header();
  bitmap->first_page = container.header_page() + header.Get32(HeaderOffset::kBitmapDistance);
  BitmapCounts& counts = bitmap->counts;
  counts.first_page = bitmap->first_page;
  counts.total = container.page_count();
  counts.reserve = header.Reserve();
  counts.free = std::min(header.Get32(HeaderOffset::kFreePages), counts.total);
  counts.minimum = header.Get32(HeaderOffset::kMinimumPages);
  counts.maximum = header.Get32(HeaderOffset::kMaximumPages);
  counts.search_start = header.Get32(HeaderOffset::kSearchStart);
  counts.highest_used = header.Get32(HeaderOffset::kHighestUsed);
  auto is_place = [&](uint32_t page) { return bitmap->IsBitmapPage(page) && page < counts.total; };
  if (!is_place(counts.search_start)) counts.search_start = bitmap->first_page;
  if (!is_place(counts.highest_used))
    counts.highest_used = std::max(bitmap->PageFor(std::max(counts.total, 1u) - 1), bitmap->first_page);
  return bitmap;
}

PageCheck* VaultBitmapCheck(VaultBitmap& bitmap) {
  return &bitmap;
}

void VaultBitmapSetCache(VaultBitmap& bitmap, VaultPageCache* cache) {
  bitmap.cache = cache;
}

void VaultBitmapSetStaleHook(VaultBitmap& bitmap, StalePageHook hook) {
  bitmap.stale_hook = std::move(hook);
}

void VaultBitmapRecover(VaultBitmap& bitmap, std::function<bool(uint32_t)> may_be_torn) {
  bitmap.may_be_torn = std::move(may_be_torn);
}

void VaultBitmapSetGeneration(VaultBitmap& bitmap, uint32_t generation) {
  bitmap.generation = generation;
}

uint32_t VaultBitmapGeneration(const VaultBitmap& bitmap) {
  return bitmap.generation;
}

BitmapCounts VaultBitmapCounts(VaultBitmap& bitmap) {
  Lock lock(bitmap.lock);
  return bitmap.counts;
}

void VaultBitmapSetBounds(VaultBitmap& bitmap, uint32_t minimum, uint32_t maximum) {
  Lock lock(bitmap.lock);
  bitmap.counts.minimum = minimum;
  bitmap.counts.maximum = maximum;
}

void StoreBitmapCounts(const BitmapCounts& counts, HeaderPage* header) {
  header->Set32(HeaderOffset::kTotalPages, counts.total);
  header->Set32(HeaderOffset::kFreePages, counts.free);
  header->Set32(HeaderOffset::kMinimumPages, counts.minimum);
  header->Set32(HeaderOffset::kMaximumPages, counts.maximum);
  header->Set32(HeaderOffset::kSearchStart, counts.search_start);
  header->Set32(HeaderOffset::kHighestUsed, counts.highest_used);
}

int VaultBitmapAllocate(VaultBitmap& bitmap, bool may_use_reserve, uint32_t* number) {
  return AllocateSome(bitmap, 1, may_use_reserve, [number](uint32_t page) {
    *number = page;
    return 0;
  });
}

int VaultBitmapAllocateMany(VaultBitmap& bitmap, uint32_t count, const std::function<int(uint32_t)>& take) {
  return AllocateSome(bitmap, count, false, take);
}

int VaultBitmapSetPageState(VaultBitmap& bitmap, uint32_t number, PageUse use, bool* committed_changed) {
  Lock lock(bitmap.lock);
  Group group;
  if (int error = OpenPage(bitmap, number, &group)) return error;
  uint32_t index = number - group.First();
  PageUse old = group.Use(index);
  if (committed_changed != nullptr) *committed_changed = old.committed != use.committed;
  return old == use ? 0 : group.SetUse(index, use);
}

int VaultBitmapFreePage(VaultBitmap& bitmap, uint32_t number) {
  return VaultBitmapSetPageState(bitmap, number, {});
}

int VaultBitmapGetPageState(VaultBitmap& bitmap, uint32_t number, PageUse* use) {
  Lock lock(bitmap.lock);
  Group group;
  if (int error = OpenPage(bitmap, number, &group)) return error;
  *use = group.Use(number - group.First());
  return 0;
}

int VaultBitmapSetReserve(VaultBitmap& bitmap, uint32_t reserve) {
  Lock lock(bitmap.lock);
  bitmap.counts.reserve = reserve;
  return reserve > bitmap.counts.free ? Grow(bitmap, reserve - bitmap.counts.free) : 0;
}

int VaultBitmapResize(VaultBitmap& bitmap, uint32_t page_count, const VaultProgress& progress) {
  if (page_count < bitmap.first_page + 1) return VaultError::kInvalidParameter;
  Lock lock(bitmap.lock);
  const uint32_t total = bitmap.counts.total;
  if (bitmap.IsBitmapPage(page_count - 1)) --page_count;
  if (page_count <= bitmap.first_page) return VaultError::kInvalidParameter;
  if (page_count > total) {
    if (bitmap.counts.maximum != 0 && page_count > bitmap.counts.maximum) return VaultError::kVaultFull;
    uint32_t groups = (bitmap.PageFor(page_count - 1) - bitmap.PageFor(total - 1)) / (bitmap.group_size + 1);
    if (!progress.Tell(0, page_count - total)) return VaultError::kInterrupted;
    if (int error = Grow(bitmap, page_count - total - groups, progress)) return error;
  } else if (page_count < total) {
    if (int error = Shrink(bitmap, page_count)) return error;
  }
  return VaultCacheFlushAll(*bitmap.cache);
}

int VaultBitmapRecount(VaultBitmap& bitmap, const BitmapTables* tables, const VaultProgress& progress) {
  Lock lock(bitmap.lock);
  BitmapCounts& counts = bitmap.counts;
  uint32_t free = 0;
  uint32_t search_start = UINT32_MAX;
  counts.highest_used = bitmap.first_page;
  uint32_t number = 0;
  for (uint32_t start = bitmap.first_page; start + 1 < counts.total;
       start += bitmap.group_size + 1, ++number) {
    if (!progress.Tell(start, counts.total)) return VaultError::kInterrupted;
    Group group;
    if (tables != nullptr) {
      PageHold fresh;
      if (int error = VaultCacheNewPage(*bitmap.cache, start, &fresh)) return error;
      bitmap.MakeBitmapPage(*fresh);
      std::memcpy(fresh->bytes() + BitmapOffset::kBits, tables->at(number).data(), bitmap.group_size / 8);
    }
    if (int error = group.Open(bitmap, start)) return error;
    Group::Totals totals = group.Recount();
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
  Lock lock(bitmap.lock);
  *number = 0;
  for (uint32_t start = bitmap.counts.highest_used;; start -= bitmap.group_size + 1) {
    Group group;
    if (int error = group.Open(bitmap, start)) return error;
    for (uint32_t i = group.Count(); i-- > 0;) {
      if (!group.Use(i).committed) continue;
      if (!group.Use(i).uncommitted) *number = group.First() + i;
      return 0;
    }
    if (start == bitmap.first_page) return 0;
  }
}

uint32_t VaultBitmapPageFor(const VaultBitmap& bitmap, uint32_t number) {
  return bitmap.PageFor(number);
}

int VaultBitmapWritePages(VaultBitmap& bitmap, const std::vector<uint32_t>& bitmap_pages) {
  Lock lock(bitmap.lock);
  return VaultCacheFlushPages(*bitmap.cache, bitmap_pages);
}

}  // namespace tarn::vault
