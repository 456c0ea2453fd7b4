// Which pages of a container are in use. Hands out free ones, makes the container longer and shorter, and looks
// at every page that is read or written: its checksum, and whether it stems from an earlier mount.
//
// A page is free (0, 0), in use (1, 0), or in use until the current mount ends or commits it (0, 1). The second
// bits of a mount that crashed are dropped when their bitmap page is next read, which frees what was never
// committed. First bits change only while a transaction slot names the commit that changes them.
//
// Any thread may call anything here; the bitmap's lock is taken inside the transactions' and outside the cache's.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "vault/base/progress.h"
#include "vault/pages/container.h"
#include "vault/pages/page_cache.h"

namespace tarn::vault {

class VaultBitmap;
struct DeleteBitmap {
  void operator()(VaultBitmap* bitmap) const;
};
using BitmapOwner = std::unique_ptr<VaultBitmap, DeleteBitmap>;

// A container has no more pages, so that no walk over its groups runs past the highest number.
constexpr uint32_t MostPages(uint32_t page_size) {
  return UINT32_MAX - 4 * page_size;
}

// Takes its counts from the container's header. The generation is the mount's open marker; 0 when read-only.
BitmapOwner VaultBitmapStart(VaultContainer& container, uint32_t generation);

// The bitmap's look at pages, which the cache wants when it starts; then the bitmap wants the cache.
PageCheck* VaultBitmapCheck(VaultBitmap& bitmap);
VaultContainer& VaultBitmapContainer(VaultBitmap& bitmap);
void VaultBitmapSetCache(VaultBitmap& bitmap, VaultPageCache* cache);

// Called for each page that an earlier mount stamped, bitmap pages excepted. May change the page.
using StalePageHook = std::function<int(PageView page, PageCheck::Change* change)>;
void VaultBitmapSetStaleHook(VaultBitmap& bitmap, StalePageHook hook);

// Whether the bytes are those that were written, going by the checksum in them.
bool IsPageIntact(PageView page, uint32_t page_size);

// While a crashed container is recovered: torn bitmap pages are mended, and so may be the pages that the hook
// accepts. All of them are written again.
void VaultBitmapRecover(VaultBitmap& bitmap, std::function<bool(uint32_t number)> may_be_torn);

void VaultBitmapSetGeneration(VaultBitmap& bitmap, uint32_t generation);
uint32_t VaultBitmapGeneration(const VaultBitmap& bitmap);

struct BitmapCounts {
  uint32_t total = 0;
  uint32_t free = 0;
  uint32_t reserve = 0;
  uint32_t minimum = 0;  // 0 = none
  uint32_t maximum = 0;  // 0 = none
  uint32_t search_start = 0;
  uint32_t highest_used = 0;
  uint32_t first_page = 0;
};
BitmapCounts VaultBitmapCounts(VaultBitmap& bitmap);
void VaultBitmapSetBounds(VaultBitmap& bitmap, uint32_t minimum, uint32_t maximum);
// Puts the counts into a header that is about to be written.
void StoreBitmapCounts(const BitmapCounts& counts, HeaderPage* header);

// What a page is wanted for.
enum class PageWish {
  kData,  // needs all its room on the disk
  kSmall,  // for records or names: as much as most of them need, and the rest when its commit knows how much that is
  kCopy,  // a working copy, which may be of the reserve
};

// Page numbers given out are uncommitted. The reserve is for working copies, and nobody else gets anything before it has all
// its room on the disk: so who deletes something finds some when the disk is full.
[[nodiscard]] int VaultBitmapAllocate(VaultBitmap& bitmap, PageWish wish, uint32_t* number);
// A page whose callback fails is given back and ends the call with that error; the ones before it stay given.
[[nodiscard]] int VaultBitmapAllocateMany(VaultBitmap& bitmap, uint32_t count,
                                          const std::function<int(uint32_t number)>& take);

struct PageUse {
  bool committed = false;
  bool uncommitted = false;
  bool operator==(const PageUse&) const = default;
};
// Tells whether the committed bit changed: only then has the bitmap page to reach the disk.
[[nodiscard]] int VaultBitmapSetPageState(VaultBitmap& bitmap, uint32_t number, PageUse use,
                                          bool* committed_changed = nullptr);
[[nodiscard]] int VaultBitmapFreePage(VaultBitmap& bitmap, uint32_t number);
[[nodiscard]] int VaultBitmapGetPageState(VaultBitmap& bitmap, uint32_t number, PageUse* use);

// Gives the disk back some of the room of free pages; tells whether there may have been any. That of the reserve goes last,
// one page at a time, and only for who will free more than he takes.
void VaultBitmapGiveBackRoom(VaultBitmap& bitmap, bool may_use_reserve, bool* has_found_some);

// Whether a free page is of the reserve: no other page moves there.
bool VaultBitmapKeeps(VaultBitmap& bitmap, uint32_t number);

// Keeps this many pages free for changes of the directory tree, and makes the container longer if it must.
[[nodiscard]] int VaultBitmapSetReserve(VaultBitmap& bitmap, uint32_t reserve);

// The pages that a shorter container loses are free, and no commit is unfinished.
[[nodiscard]] int VaultBitmapResize(VaultBitmap& bitmap, uint32_t page_count,
                                    const VaultProgress& progress = {});

// Counts everything anew. With tables, one of whole words for each group, they become the committed bits.
using BitmapTables = std::vector<std::vector<uint32_t>>;
[[nodiscard]] int VaultBitmapRecount(VaultBitmap& bitmap, const BitmapTables* tables = nullptr,
                                     const VaultProgress& progress = {});

// Runs the callback on every committed page; one that it changes is written.
[[nodiscard]] int VaultBitmapForEachCommitted(
    VaultBitmap& bitmap, const std::function<int(const PageHold& page, bool* changed)>& visit,
    const VaultProgress& progress = {});

// The highest committed page; 0 when there is none, or when it is one that may not be moved.
[[nodiscard]] int VaultBitmapFindLastUsed(VaultBitmap& bitmap, uint32_t* number);

// The bitmap page that describes a page; 0 below the first one.
uint32_t VaultBitmapPageFor(const VaultBitmap& bitmap, uint32_t number);

// Writes bitmap pages while nobody changes them.
[[nodiscard]] int VaultBitmapWritePages(VaultBitmap& bitmap, const std::vector<uint32_t>& bitmap_pages);

}  // namespace tarn::vault
