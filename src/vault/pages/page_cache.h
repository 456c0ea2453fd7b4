// A container's pages in memory. Each is read once, stays while somebody holds it, and is written when it was
// changed and has to leave. Any thread may call anything here, but only one at a time may change a page: who
// may is settled by the transactions' page locks and, for bitmap pages, by the bitmap's own lock.
//
//   PageHold page;
//   if (int error = VaultCacheGetPage(cache, number, &page)) return error;
//   page->SetOwner(parent);
//   return VaultCacheMarkDirty(page);      // the hold ends with the scope
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "vault/base/page.h"

namespace tarn::vault {

class VaultPageCache;
struct VaultCachedPage;

inline constexpr uint32_t kPieceSize = 4096;  // the smallest part of a page that is written by itself
inline constexpr uint32_t kLargePage = 16384;

// What has to be written of a page; the rest is on the disk already.
struct PagePart {
  uint32_t number = 0;
  const uint8_t* page = nullptr;  // all its bytes
  uint32_t first = 0;
  uint32_t length = 0;
};

// Where pages come from and go to. Called without any lock of the cache.
class PageStore {
 public:
  virtual ~PageStore() = default;
  [[nodiscard]] virtual int ReadPage(uint32_t number, uint8_t* bytes) = 0;
  // The same for neighbours, a buffer for each.
  [[nodiscard]] virtual int ReadPages(uint32_t number, std::span<uint8_t* const> pages) {
    for (uint8_t* bytes : pages)
      if (int error = ReadPage(number++, bytes)) return error;
    return 0;
  }
  // These pages will be read one by one: the store may begin with all of them now.
  virtual void WillRead(uint32_t /*number*/, uint32_t /*count*/) {}
  // What neighbouring pages hold behind their headers, of the first one from `first` on. False when that can't be had
  // alone, or failed: reading whole pages tells why.
  virtual bool TryReadContents(uint32_t /*number*/, uint32_t /*first*/,
                               std::span<const std::span<uint8_t>> /*parts*/) {
    return false;
  }
  // In the order of their numbers.
  [[nodiscard]] virtual int WriteParts(const std::vector<PagePart>& parts) = 0;
  // Whether the page is known to be all zeros there.
  virtual bool HoldsZeros(uint32_t /*number*/) const { return false; }
  // Whether it writes other bytes than it is given, but for plain pages.
  virtual bool Encrypts() const { return false; }
  virtual bool TakesWholePagesOnly() const { return false; }
};

// Looks at each page after it was read and before it is written.
class PageCheck {
 public:
  // What a look at a page that was just read changed in it.
  enum class Change { kNone, kHeader, kAll, kAllMustBeWritten };

  virtual ~PageCheck() = default;
  [[nodiscard]] virtual int AfterLoad(uint32_t number, PageView page, Change* change) = 0;
  virtual void BeforeWrite(PageView page) = 0;
};

// One user's hold on a page in memory.
class PageHold {
 public:
  PageHold() = default;
  PageHold(VaultPageCache* cache, VaultCachedPage* page);  // takes over a pin
  PageHold(PageHold&& other) noexcept { *this = static_cast<PageHold&&>(other); }
  PageHold& operator=(PageHold&& other) noexcept;
  ~PageHold() { Release(); }

  explicit operator bool() const { return page_ != nullptr; }
  const PageView* operator->() const { return &view_; }
  const PageView& operator*() const { return view_; }

  uint32_t number() const;
  // The page that this buffer stands for: another one only in a transaction's working copy.
  uint32_t home() const;
  void SetHome(uint32_t home);

  VaultPageCache& cache() const { return *cache_; }
  VaultCachedPage* page() const { return page_; }
  void Release();

 private:
  VaultPageCache* cache_ = nullptr;
  VaultCachedPage* page_ = nullptr;
  PageView view_{nullptr};
};

struct PageCacheSettings {
  uint32_t page_size = 0;
  uint32_t capacity = 0;  // pages above which unused ones leave
  bool read_only = false;
  bool whole_pages = false;  // writes them whatever the store takes
};

// Pages that fit into 16 MiB: what a container keeps unless its owner asks for more.
constexpr uint32_t UsualCacheCapacity(uint32_t page_size) {
  return (16u << 20) / page_size - 1;
}

struct DeletePageCache {
  void operator()(VaultPageCache* cache) const;
};
using PageCacheOwner = std::unique_ptr<VaultPageCache, DeletePageCache>;

// The cache ends with its owner. What is still dirty then is lost: flush first.
PageCacheOwner VaultCacheStart(const PageCacheSettings& settings, PageStore* store, PageCheck* check);

// Reads the page unless it is here. One that fails its check is not kept: the next call reads again.
[[nodiscard]] int VaultCacheGetPage(VaultPageCache& cache, uint32_t number, PageHold* page);

// The same in two steps, for a page that others may give back: once it is held they can't, and the caller finds out whether
// it was in time. Of a free page the disk may have anything.
[[nodiscard]] int VaultCacheKeepPage(VaultPageCache& cache, uint32_t number, PageHold* page);
[[nodiscard]] int VaultCacheReadKept(PageHold* page);

bool VaultCacheHolds(VaultPageCache& cache, uint32_t number);  // without reading it

// What neighbouring data pages hold, past the cache: for who reads so much that copying it twice costs more than it saves.
// Returns how many of the pages were read. It ends at one that is changed here, and at one that never was here: only what
// has passed through is known to be good. When that is the first one, the caller has to ask for the pages, and the store
// hears of them all.
size_t VaultCacheReadPast(VaultPageCache& cache, uint32_t number, uint32_t first,
                          std::span<const std::span<uint8_t>> parts);

// Which pages will be wanted next stands in another one. When that has to come from the disk, they can be guessed, and the
// store begins with all at once; false when it is here. Whoever knows better then judges the guess: after a wrong one
// nothing is read until another would have been right.
struct PageRun {
  uint32_t first = 0;
  uint32_t count = 0;
};
bool VaultCacheGuess(VaultPageCache& cache, uint32_t teller, const PageRun& pages);
void VaultCacheJudgeGuess(VaultPageCache& cache, bool was_right);

// The page filled with zeros, without reading it, and marked dirty.
[[nodiscard]] int VaultCacheNewPage(VaultPageCache& cache, uint32_t number, PageHold* page);

// The whole page has to be written.
[[nodiscard]] int VaultCacheMarkDirty(const PageHold& page);

// Only these bytes of the page were changed.
[[nodiscard]] int VaultCacheMarkRangeDirty(const PageHold& page, uint32_t first, uint32_t length);

// Puts the bytes of another page into this one and marks what they change in it. Its place in a journal stays.
[[nodiscard]] int VaultCacheCopyPage(const PageHold& page, const PageHold& from);

// A bit for each piece of a page that isn't all zeros; the first one never is.
uint32_t VaultCacheUsedPieces(const PageHold& page);
// Only they have to be written: for changes that leave zeros as they are.
[[nodiscard]] int VaultCacheMarkUsedDirty(const PageHold& page);

// Writes those of the pages that are here and dirty, held or not. The caller is the one who may change them.
[[nodiscard]] int VaultCacheFlushPages(VaultPageCache& cache, std::vector<uint32_t> numbers);

// Writes every dirty page that nobody holds; stops at the first error.
[[nodiscard]] int VaultCacheFlushAll(VaultPageCache& cache);

// Waits until the caller's hold is the only one.
void VaultCacheWaitSole(const PageHold& page);

// Raises the value of a page, so that others leave before it.
void VaultCachePrefer(const PageHold& page, uint32_t weight);

// Nobody needs the page any more, so it will not be written. False when somebody still holds it.
bool VaultCacheRelease(VaultPageCache& cache, uint32_t number);

// Forgets the page and what the disk has there, for who will change that. False when somebody still holds it.
bool VaultCacheDrop(VaultPageCache& cache, uint32_t number);

// Forgets all pages from a number on without writing them. Those that somebody holds stay.
void VaultCacheDropFrom(VaultPageCache& cache, uint32_t first);

// Lets pages leave until no more than `capacity` stay.
[[nodiscard]] int VaultCacheSetCapacity(VaultPageCache& cache, uint32_t capacity);
uint32_t VaultCacheCapacity(const VaultPageCache& cache);

// Pages in memory now, and those of them that somebody holds.
struct PageCacheUse {
  uint32_t pages;
  uint32_t held;
};
PageCacheUse VaultCacheUse(VaultPageCache& cache);

}  // namespace tarn::vault
