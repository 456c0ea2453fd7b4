/*
 * Hands out, frees and counts the pages of a container, and makes it longer or shorter. From
 * first_page on the pages lie in groups: a bitmap page, then the group_size pages it describes.
 * AllocateSome compares the counts with what is wanted, grows the container if they fall short,
 * completes the reserve and has Claim walk the groups, again until all is given. VaultBitmapStart
 * takes the counts from the header, and the cache must be set before pages are touched. The
 * helpers rely on the caller's lock, which nested calls take again.
 */
#include "vault/pages/bitmap.h"

#include "platform/errors.h"
#include "vault/errors.h"
#include "vault/pages/bitmap_state.h"

namespace tarn::vault {

namespace {

uint32_t FreeKept(const VaultBitmap& bitmap) {
  return static_cast<uint32_t>(std::count_if(bitmap.kept.begin(), bitmap.kept.end(),
                                             [](const VaultBitmap::KeptPage& page) { return page.is_free; }));
}

// Free pages that only working copies get.
uint32_t Reserved(const VaultBitmap& bitmap) {
  // Small pages are reserved by number alone. Large ones are listed in kept, and those of them in
  // use no longer count: with a reserve of 10 and 6 kept, 4 of them free, this is 4 + 10 - 6 = 8,
  // the four and another four still to be found.
  const BitmapCounts& counts = bitmap.counts;
  if (bitmap.page_size < kLargePage) return std::min(counts.reserve, counts.free);
  const auto kept = static_cast<uint32_t>(bitmap.kept.size());
  return FreeKept(bitmap) + counts.reserve - std::min(counts.reserve, kept);
}

enum class NewPages { kEmpty, kFilled, kSmall };

// Makes room for that many more described pages, all free.
int Grow(VaultBitmap& bitmap, uint32_t count, const VaultProgress& progress = {},
         NewPages kind = NewPages::kEmpty) {
  if (count == 0) return 0;
  const uint32_t old_total = bitmap.counts.total;
  // The count is of described pages, and the bitmap pages in between are stepped over. With
  // first_page 2 and a group_size of 100, bitmap pages are 2, 103 and so on: 5 more pages from a
  // total of 101 take 101 and 102, skip 103 and end at 107, so the container grows by 6. The end
  // has 64 bits because it may pass the highest number before it is checked.
  uint64_t end = old_total;
  for (uint32_t left = count; left > 0;) {
    uint64_t in_group = (end - bitmap.first_page) % (bitmap.group_size + 1);
    if (in_group == 0) ++end, in_group = 1;
    uint32_t step = static_cast<uint32_t>(std::min<uint64_t>(left, bitmap.group_size + 1 - in_group));
    end += step;
    left -= step;
  }
  if (end > MostPages(bitmap.page_size) || (bitmap.counts.maximum != 0 && end > bitmap.counts.maximum))
    return VaultError::kVaultFull;
  const uint32_t total = static_cast<uint32_t>(end);
  if (int error = kind == NewPages::kSmall ? bitmap.container.AddSmallPages(total - old_total)
                                           : bitmap.container.SetPageCount(total))
    return error;
  if (kind == NewPages::kFilled)
    if (int error = bitmap.container.FillWithZeros(old_total, total)) return error;
  bitmap.counts.total = total;
  bitmap.counts.free += count;
  const uint32_t first_group = bitmap.PageFor(old_total);
  // Claim may have moved the search past the old end; it has to come back for the new pages.
  bitmap.counts.search_start = std::min(bitmap.counts.search_start, first_group);
  for (uint32_t start = first_group; start < total; start += bitmap.group_size + 1) {
    // The group that the old end fell into has its bitmap page already and is only extended; a
    // later one needs a new page, with room on the disk first.
    if (start >= old_total) {
      if (int error = bitmap.container.ReservePieces(start, kAllRoom)) return error;
      PageHold fresh;
      if (int error = VaultCacheNewPage(*bitmap.cache, start, &fresh)) return error;
      bitmap.MakeBitmapPage(*fresh);
    }
    BitmapGroup group;
    if (int error = group.Open(bitmap, start)) return error;
    if (int error = group.Extend(start >= old_total ? 0 : old_total - group.First())) return error;
    progress.Tell(std::min(start + bitmap.group_size + 1, total) - old_total, total - old_total);
  }
  return 0;
}

// Makes room for a transaction, and for some that follow: a disk takes much longer to flush a file whose size has
// changed, or that was written where it had no bytes before. Large pages of data are soon used up: zeros in them would be
// most of what is written.
int GrowAhead(VaultBitmap& bitmap, uint32_t missing, PageWish wish) {
  constexpr uint32_t kMostAhead = 1 << 20;
  constexpr uint32_t kSmallNeed = 64 << 10;
  const bool is_small = wish != PageWish::kData && bitmap.container.Trims();
  const uint32_t room = is_small ? std::popcount(kSmallRoom) * kPieceSize : bitmap.page_size;
  // With full-sized pages of 8192 bytes and a total of 1600, this is the lesser of 1600 / 16 = 100
  // and 1048576 / 8192 = 128. A need of 3 pages then grows by 100, filled with zeros, as 3 * 8192
  // is not above 65536.
  const uint32_t ahead = std::min(bitmap.counts.total / 16, kMostAhead / room);
  const bool fills = bitmap.page_size < kSmallNeed && uint64_t{missing} * bitmap.page_size <= kSmallNeed;
  const NewPages kind = is_small ? NewPages::kSmall : fills ? NewPages::kFilled : NewPages::kEmpty;
  if (missing < ahead && Grow(bitmap, ahead, {}, kind) == 0) return 0;
  // The larger step may fail at the maximum or on a full disk where the exact one still fits.
  return Grow(bitmap, missing, {}, is_small ? NewPages::kSmall : NewPages::kEmpty);
}

// Of some free pages, since the next flush takes longer for it. One alone may still find room.
int ReserveFree(VaultBitmap& bitmap, const BitmapGroup& group, uint32_t index, uint32_t room) {
  constexpr uint32_t kMost = 16;
  if (room != kAllRoom) return bitmap.container.ReservePieces(group.First() + index, room);
  uint32_t count = 1;
  while (count < kMost && index + count < group.Count() && group.Use(index + count) == PageUse{}) ++count;
  const uint32_t first = group.First() + index;
  return bitmap.container.ReservePages(first, count) == 0 ? 0 : bitmap.container.ReservePages(first, 1);
}

// Hands out free pages, lowest first, until enough are taken or only `keep` are left.
int Claim(VaultBitmap& bitmap, uint32_t keep, uint32_t room, uint32_t* count,
          const std::function<int(uint32_t)>& take) {
  // The count goes down with each page taken, so what is left of it tells the caller how many are
  // missing, even when the result is 0.
  BitmapCounts& counts = bitmap.counts;
  int no_room = 0;
  for (uint32_t start = counts.search_start; start < counts.total; start += bitmap.group_size + 1) {
    BitmapGroup group;
    if (int error = group.Open(bitmap, start)) return error;
    for (uint32_t i = group.FindFree(0); i < group.Count(); i = group.FindFree(i + 1)) {
      if (*count == 0) return 0;
      if (counts.free <= keep) return no_room;
      if (bitmap.FindKept(group.First() + i) != nullptr) continue;
      if (bitmap.container.LacksRoom(group.First() + i, room)) {
        // On a full disk others may still have theirs.
        if (no_room != 0 && !bitmap.container.MayHaveRoom(group.First() + i)) continue;
        if (int error = ReserveFree(bitmap, group, i, room)) {
          no_room = error;
          continue;
        }
      }
      // Marked before the callback sees the number, so that nothing it does can have the same page
      // given out again.
      if (int error = group.SetUse(i, {.uncommitted = true})) return error;
      if (int error = take(group.First() + i)) {
        int undone = group.SetUse(i, {});
        return undone != 0 ? undone : error;
      }
      --*count;
    }
    if (*count == 0) return 0;
    // A group passed over for lack of room still has free pages, so the search moves on only while
    // no reservation has failed.
    if (no_room == 0) counts.search_start = std::max(counts.search_start, start + bitmap.group_size + 1);
  }
  if (no_room != 0) return no_room;
  // If the header promised 50 and the groups gave 20 of 50 wanted, 30 are still missing, and the
  // lowered count makes AllocateSome grow the container in its next round. With the old one its
  // loop might never end.
  counts.free = FreeKept(bitmap);  // the walk saw every group: the header had promised too much
  return 0;
}

// Those that aren't kept, until the visit says that it was the last.
int ForEachFree(VaultBitmap& bitmap, const std::function<bool(uint32_t number)>& visit) {
  const BitmapCounts& counts = bitmap.counts;
  for (uint32_t start = counts.search_start; start < counts.total; start += bitmap.group_size + 1) {
    BitmapGroup group;
    if (int error = group.Open(bitmap, start)) return error;
    for (uint32_t i = group.FindFree(0); i < group.Count(); i = group.FindFree(i + 1))
      if (bitmap.FindKept(group.First() + i) == nullptr && !visit(group.First() + i)) return 0;
  }
  return 0;
}

// Gives the disk the room of a free page.
bool Empty(VaultBitmap& bitmap, uint32_t number) {
  // The cache has to let go of the page first: if it doesn't, the page keeps its room and the
  // result is false.
  if (!bitmap.container.Trims() || !VaultCacheDrop(*bitmap.cache, number)) return false;
  bitmap.container.EmptyPage(number);
  return true;
}

// Gives it all its room. What failed has no room afterwards, so that nobody looks for it there again and again.
bool TryKeep(VaultBitmap& bitmap, uint32_t number) {
  VaultContainer& container = bitmap.container;
  if (container.LacksRoom(number) && container.ReservePages(number, 1) != 0) {
    Empty(bitmap, number);
    return false;
  }
  bitmap.kept.push_back({number});
  return true;
}

// Pages that don't lack room come first where the disk has none.
int CompleteReserve(VaultBitmap& bitmap) {
  const BitmapCounts& counts = bitmap.counts;
  if (bitmap.page_size < kLargePage || bitmap.kept.size() >= counts.reserve) return 0;
  // After the first failed reservation only pages that may have room already are tried, so a full
  // disk isn't asked again for each free page.
  bool is_full = false;
  const int error = ForEachFree(bitmap, [&](uint32_t number) {
    if (number == bitmap.first_page + 1) return true;  // a new container's first folder gets that
    if (!is_full || bitmap.container.MayHaveRoom(number)) is_full |= !TryKeep(bitmap, number);
    return bitmap.kept.size() < counts.reserve;
  });
  if (error != 0 || bitmap.kept.size() >= counts.reserve) return error;
  return is_full ? int{platform::SystemError::kDiskFull}
                 : 0;  // or there are fewer than was counted, as Claim will see
}

int AllocateSome(VaultBitmap& bitmap, uint32_t count, PageWish wish,
                 const std::function<int(uint32_t)>& take) {
  BitmapLock lock(bitmap.lock);
  const BitmapCounts& counts = bitmap.counts;
  const uint32_t room = wish != PageWish::kData && bitmap.container.Trims() ? kSmallRoom : kAllRoom;
  while (count > 0) {
    // Computed anew in each round, as growing and claiming change the counts. A working copy holds
    // nothing back; for the others a reserve that can't be completed ends the call.
    const uint32_t keep = wish != PageWish::kCopy ? Reserved(bitmap) : 0;
    if (uint64_t{count} + keep > counts.free)
      if (int error = GrowAhead(bitmap, count + keep - counts.free, wish)) return error;
    if (wish != PageWish::kCopy)
      if (int error = CompleteReserve(bitmap)) return error;
    if (int error = Claim(bitmap, keep, room, &count, take)) return error;
  }
  return 0;
}

int OpenPage(VaultBitmap& bitmap, uint32_t number, BitmapGroup* group) {
  // Bitmap pages have no use bits of their own, so asking for one is as much an error as a number
  // outside the container.
  bool described = number > bitmap.first_page && number < bitmap.counts.total && !bitmap.IsBitmapPage(number);
  if (!described) return VaultError::kCorrupted;
  return group->Open(bitmap, bitmap.PageFor(number));
}

int Shrink(VaultBitmap& bitmap, uint32_t total) {
  BitmapCounts& counts = bitmap.counts;
  const uint32_t last_group = bitmap.PageFor(total - 1);
  // The pages that go are looked at before anything changes, so one in use ends the call with the
  // container as it was. From 204 to 60, with first_page 2 and a group_size of 100, the group at 2
  // keeps 60 - 3 = 57 pages and loses 43, the one at 103 loses its 100, and free is 143.
  uint32_t free = 0;
  for (uint32_t start = last_group; start < counts.total; start += bitmap.group_size + 1) {
    BitmapGroup group;
    if (int error = group.Open(bitmap, start)) return error;
    uint32_t kept = start == last_group ? total - group.First() : 0;
    for (uint32_t i = kept; i < group.Count(); ++i)
      if (group.Use(i) != PageUse{}) return VaultError::kVaultFull;
    free += group.Count() - kept;
  }
  if (int error = bitmap.container.SetPageCount(total)) return error;
  counts.total = total;
  // The count from the header may be lower than what the groups hold, and must not wrap below
  // zero.
  counts.free -= std::min(free, counts.free);
  std::erase_if(bitmap.kept, [total](const VaultBitmap::KeptPage& page) { return page.number >= total; });
  counts.highest_used = std::min(counts.highest_used, last_group);
  counts.search_start = std::min(counts.search_start, last_group);
  VaultCacheDropFrom(*bitmap.cache, total);
  BitmapGroup group;
  if (int error = group.Open(bitmap, last_group)) return error;
  if (int error = group.Correct(group.Recount())) return error;
  (void)CompleteReserve(bitmap);  // before others fill the disk
  return 0;
}

}  // namespace

// Defined here because the header only declares VaultBitmap, and delete needs the whole type.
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
  // A walk goes in steps of group_size + 1, so it has to start on a bitmap page inside the
  // container, or it would take other pages for bitmaps. A header value that isn't such a place is
  // replaced.
  auto is_place = [&](uint32_t page) { return bitmap->IsBitmapPage(page) && page < counts.total; };
  if (!is_place(counts.search_start)) counts.search_start = bitmap->first_page;
  if (!is_place(counts.highest_used))
    counts.highest_used = std::max(bitmap->PageFor(std::max(counts.total, 1u) - 1), bitmap->first_page);
  return bitmap;
}

// The bitmap is its own PageCheck, so the pointer is good as long as the BitmapOwner holds it.
PageCheck* VaultBitmapCheck(VaultBitmap& bitmap) {
  return &bitmap;
}

VaultContainer& VaultBitmapContainer(VaultBitmap& bitmap) {
  return bitmap.container;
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
  BitmapLock lock(bitmap.lock);
  // Changes a copy only. Claim moves the search past groups whose last free pages are kept; the
  // next mount doesn't know that list and would miss them if it began where this one is.
  BitmapCounts counts = bitmap.counts;
  for (const VaultBitmap::KeptPage& page : bitmap.kept)  // known to this mount alone
    if (page.is_free) counts.search_start = std::min(counts.search_start, bitmap.PageFor(page.number));
  return counts;
}

void VaultBitmapSetBounds(VaultBitmap& bitmap, uint32_t minimum, uint32_t maximum) {
  BitmapLock lock(bitmap.lock);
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

int VaultBitmapAllocate(VaultBitmap& bitmap, PageWish wish, uint32_t* number) {
  // Until the end: a page of the reserve that became free in between would count, and never be handed out.
  BitmapLock lock(bitmap.lock);
  // Takes the first free page of the reserve. If none is kept or all are in use, AllocateSome goes
  // on with the ordinary free pages and holds none back.
  if (wish == PageWish::kCopy) {
    (void)CompleteReserve(bitmap);  // other pages may do
    for (const VaultBitmap::KeptPage& page : bitmap.kept)
      if (page.is_free) return VaultBitmapSetPageState(bitmap, *number = page.number, {.uncommitted = true});
  }
  return AllocateSome(bitmap, 1, wish, [number](uint32_t page) {
    *number = page;
    return 0;
  });
}

int VaultBitmapAllocateMany(VaultBitmap& bitmap, uint32_t count, const std::function<int(uint32_t)>& take) {
  return AllocateSome(bitmap, count, PageWish::kData, take);
}

void VaultBitmapGiveBackRoom(VaultBitmap& bitmap, bool may_use_reserve, bool* has_found_some) {
  constexpr uint32_t kAtOnce = 64;
  BitmapLock lock(bitmap.lock);
  uint32_t count = 0;
  (void)ForEachFree(bitmap, [&](uint32_t number) {  // what can't be read is the affair of who needs it
    if (bitmap.container.MayHaveRoom(number)) count += Empty(bitmap, number);
    return count < kAtOnce;
  });
  const auto last = std::find_if(bitmap.kept.begin(), bitmap.kept.end(),
                                 [](const VaultBitmap::KeptPage& page) { return page.is_free; });
  // One page of the reserve, and only when the walk got nothing. Off the kept list it is an
  // ordinary free page, so the search must start no later than its group.
  if (count == 0 && may_use_reserve && last != bitmap.kept.end() && Empty(bitmap, last->number)) {
    count = 1;
    bitmap.counts.search_start = std::min(bitmap.counts.search_start, bitmap.PageFor(last->number));
    bitmap.kept.erase(last);
  }
  *has_found_some = count > 0;
}

bool VaultBitmapKeeps(VaultBitmap& bitmap, uint32_t number) {
  BitmapLock lock(bitmap.lock);
  return bitmap.FindKept(number) != nullptr;
}

int VaultBitmapSetPageState(VaultBitmap& bitmap, uint32_t number, PageUse use, bool* committed_changed) {
  BitmapLock lock(bitmap.lock);
  BitmapGroup group;
  if (int error = OpenPage(bitmap, number, &group)) return error;
  uint32_t index = number - group.First();
  PageUse old = group.Use(index);
  // Set before the write, so it is known even when SetUse fails. From (1, 0) to (0, 1) it is true,
  // from (0, 1) to (0, 0) false.
  if (committed_changed != nullptr) *committed_changed = old.committed != use.committed;
  return old == use ? 0 : group.SetUse(index, use);
}

int VaultBitmapFreePage(VaultBitmap& bitmap, uint32_t number) {
  // Clears both bits, so the page can be given out again without waiting for a commit.
  return VaultBitmapSetPageState(bitmap, number, {});
}

int VaultBitmapGetPageState(VaultBitmap& bitmap, uint32_t number, PageUse* use) {
  BitmapLock lock(bitmap.lock);
  BitmapGroup group;
  if (int error = OpenPage(bitmap, number, &group)) return error;
  *use = group.Use(number - group.First());
  return 0;
}

int VaultBitmapSetReserve(VaultBitmap& bitmap, uint32_t reserve) {
  BitmapLock lock(bitmap.lock);
  bitmap.counts.reserve = reserve;
  // With 20 pages free, a reserve of 50 adds 30. The new reserve stays set when growing fails.
  return reserve > bitmap.counts.free ? Grow(bitmap, reserve - bitmap.counts.free) : 0;
}

int VaultBitmapResize(VaultBitmap& bitmap, uint32_t page_count, const VaultProgress& progress) {
  if (page_count < bitmap.first_page + 1) return VaultError::kInvalidParameter;
  BitmapLock lock(bitmap.lock);
  const uint32_t total = bitmap.counts.total;
  // A bitmap page at the very end would describe nothing, so it is left out: with first_page 2 and
  // a group_size of 100, 104 becomes 103. The check that follows catches first_page + 1, which
  // this makes too short.
  if (bitmap.IsBitmapPage(page_count - 1)) --page_count;
  if (page_count <= bitmap.first_page) return VaultError::kInvalidParameter;
  if (page_count > total) {
    if (bitmap.counts.maximum != 0 && page_count > bitmap.counts.maximum) return VaultError::kVaultFull;
    // Grow wants described pages only. From 60 to 210, in the same layout, there are (204 - 2) /
    // 101 = 2 new bitmap pages, so it gets 150 - 2 = 148 and adds the two itself.
    uint32_t groups = (bitmap.PageFor(page_count - 1) - bitmap.PageFor(total - 1)) / (bitmap.group_size + 1);
    // The last chance to interrupt: Grow doesn't look at what Tell returns.
    if (!progress.Tell(0, page_count - total)) return VaultError::kInterrupted;
    if (int error = Grow(bitmap, page_count - total - groups, progress)) return error;
  } else if (page_count < total) {
    if (int error = Shrink(bitmap, page_count)) return error;
  }
  return VaultCacheFlushAll(*bitmap.cache);
}

uint32_t VaultBitmapPageFor(const VaultBitmap& bitmap, uint32_t number) {
  return bitmap.PageFor(number);
}

int VaultBitmapWritePages(VaultBitmap& bitmap, const std::vector<uint32_t>& bitmap_pages) {
  BitmapLock lock(bitmap.lock);
  return VaultCacheFlushPages(*bitmap.cache, bitmap_pages);
}

}  // namespace tarn::vault
