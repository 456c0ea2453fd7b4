#include "vault/pages/page_cache.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <list>
#include <mutex>
#include <new>
#include <unordered_map>
#include <utility>

#include "vault/base/without_throwing.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kAllPieces = 0xFFFFFFFF;
constexpr uint32_t kHeaderPiece = 1;
constexpr uint32_t kReadAtOnce = 256 << 10;  // bytes

}  // namespace

struct VaultCachedPage {
  uint32_t number = 0;
  uint32_t home = 0;
  uint32_t pins = 0;
  uint32_t weight = 1;  // how often the page was asked for, aged by the evictions since
  uint32_t last_use = 0;
  uint32_t differs = 0;  // pieces that the disk holds otherwise
  // Of a new page: what the disk still holds is often much the same, as when a page is copied once more to where its
  // last copy was. Without bytes it holds zeros but for some pieces.
  bool knows_disk = false;
  std::unique_ptr<uint8_t[]> on_disk = nullptr;
  uint32_t used_on_disk = 0;
  bool dirty = false;
  bool loaded = false;
  bool busy = false;  // being read or written: its bytes are the reader's or writer's alone
  std::unique_ptr<uint8_t[]> bytes;

  // Its place in the cache's list, and here whenever it isn't in that: who releases a page needs no memory.
  std::list<VaultCachedPage*> unlisted;
  std::list<VaultCachedPage*>::iterator place;
  bool IsListed() const { return unlisted.empty(); }
};

class VaultPageCache {
 public:
  VaultPageCache(const PageCacheSettings& given, PageStore* page_store, PageCheck* page_check)
      : settings(given), store(page_store), check(page_check) {}

  const PageCacheSettings settings;
  PageStore* const store;
  PageCheck* const check;

  // Guards everything below and all fields of the pages but the bytes. Innermost but for the store's own.
  std::mutex lock;
  std::condition_variable changed;  // a page ceased to be busy or lost a pin
  std::unordered_map<uint32_t, VaultCachedPage> pages;
  std::list<VaultCachedPage*> unused;  // most recently released first
  std::atomic<uint32_t> capacity = 0;  // also read without the lock
  uint32_t tick = 0;                   // counts evictions
  bool guesses_right = true;
  std::vector<bool> left_good;  // large data pages that are on the disk as they were here
  // Of other large pages that have left, the pieces that aren't zeros on the disk: who uses such a page anew writes no more.
  std::unordered_map<uint32_t, uint32_t> left_pieces;
};

namespace {

using Lock = std::unique_lock<std::mutex>;

void Unlist(VaultPageCache& cache, VaultCachedPage& page) {
  if (page.IsListed()) page.unlisted.splice(page.unlisted.begin(), cache.unused, page.place);
}

void ListIfUnused(VaultPageCache& cache, VaultCachedPage& page) {
  if (page.pins == 0 && !page.busy) cache.unused.splice(cache.unused.begin(), page.unlisted);
}

void Forget(VaultPageCache& cache, VaultCachedPage& page) {
  Unlist(cache, page);
  cache.left_pieces.erase(page.number);  // it may have been written since
  cache.pages.erase(page.number);
}

bool IsData(const VaultCachedPage& page) {
  return page.loaded && PageView(page.bytes.get()).Type() == PageType::kData;
}

void NoteLeft(VaultPageCache& cache, const VaultCachedPage& page) {
  if (cache.settings.page_size < kPieceSize) return;
  if (page.number >= cache.left_good.size()) cache.left_good.resize(size_t{page.number} + 1);
  cache.left_good[page.number] = IsData(page);
}

// Whether the disk has the data page as it was here, or still is.
bool IsGoodOnDisk(const VaultPageCache& cache, uint32_t number) {
  const auto found = cache.pages.find(number);
  if (found == cache.pages.end()) return number < cache.left_good.size() && cache.left_good[number];
  const VaultCachedPage& page = found->second;
  return cache.settings.page_size >= kPieceSize && !page.busy && !page.dirty && page.differs == 0 &&
         IsData(page);
}

void Pin(VaultPageCache& cache, VaultCachedPage& page) {
  Unlist(cache, page);
  ++page.pins;
}

void Unpin(VaultPageCache& cache, VaultCachedPage& page) {
  if (--page.pins == 0 && !page.loaded && !page.busy)
    Forget(cache, page);
  else
    ListIfUnused(cache, page);
  cache.changed.notify_all();
}

uint32_t AgedWeight(const VaultPageCache& cache, const VaultCachedPage& page) {
  uint32_t age = cache.tick - page.last_use;
  if (page.weight < 2 || age < 2) return page.weight;
  uint32_t quarters = age / std::max(cache.capacity / 4, 1u);
  return quarters >= 2 ? page.weight / quarters : page.weight;
}

// Adds the pieces that differ, one part for each run of them.
void AddParts(const VaultPageCache& cache, const VaultCachedPage& page, uint32_t differs,
              std::vector<PagePart>* parts) {
  const uint32_t size = cache.settings.page_size;
  const uint32_t piece = std::min(kPieceSize, size);
  if (cache.settings.whole_pages || cache.store->TakesWholePagesOnly()) differs = kAllPieces;
  for (uint32_t first = 0, end = 0; first < size; first = end + piece) {
    end = first;
    while (end < size && (differs >> (end / kPieceSize) & 1) != 0) end += piece;
    if (end > first) parts->push_back({page.number, page.bytes.get(), first, end - first});
  }
}

// The pieces in which a page is not what the disk holds: what it held before, or zeros.
uint32_t ComparePieces(const VaultPageCache& cache, const uint8_t* bytes, const uint8_t* on_disk) {
  static constexpr uint8_t kZeros[kPieceSize] = {};
  const bool was_plain = on_disk != nullptr && (on_disk[PageOffset::kType] & PageType::kPlain) != 0;
  const bool is_plain = (bytes[PageOffset::kType] & PageType::kPlain) != 0;
  if (was_plain != is_plain && cache.store->Encrypts()) return kAllPieces;
  uint32_t differs = 0;
  const uint32_t size = cache.settings.page_size;
  for (uint32_t first = 0; first < size; first += kPieceSize) {
    const uint8_t* old_piece = on_disk != nullptr ? on_disk + first : kZeros;
    if (std::memcmp(bytes + first, old_piece, std::min(kPieceSize, size - first)) != 0)
      differs |= 1u << (first / kPieceSize);
  }
  return differs;
}

// Those that aren't zeros, as far as that is worth a look.
uint32_t PiecesOnDisk(const VaultPageCache& cache, const VaultCachedPage& page) {
  const bool is_known = page.loaded && (page.differs & ~kHeaderPiece) == 0 && !cache.store->Encrypts();
  if (!is_known || cache.settings.page_size < kLargePage || IsData(page)) return kAllPieces;
  return ComparePieces(cache, page.bytes.get(), nullptr);
}

void ForgetButPieces(VaultPageCache& cache, VaultCachedPage& page) {
  const uint32_t number = page.number, pieces = PiecesOnDisk(cache, page);
  Forget(cache, page);
  if (pieces != kAllPieces) cache.left_pieces[number] = pieces;
}

// Writes dirty pages that nobody else reads, writes or changes. The lock is open while the store works.
int Write(VaultPageCache& cache, Lock& lock, const std::vector<VaultCachedPage*>& pages) {
  if (pages.empty()) return 0;
  std::vector<uint32_t> differs;
  differs.reserve(pages.size());
  for (VaultCachedPage* page : pages) {
    Unlist(cache, *page);
    page->busy = true;
    page->dirty = false;
    differs.push_back(std::exchange(page->differs, 0) | kHeaderPiece);
  }
  lock.unlock();
  const int error = WithoutThrowing([&] {
    std::vector<PagePart> parts;
    for (size_t i = 0; i < pages.size(); ++i) {
      cache.check->BeforeWrite(PageView(pages[i]->bytes.get()));
      if (std::exchange(pages[i]->knows_disk, false)) {
        const auto on_disk = std::move(pages[i]->on_disk);
        differs[i] = ComparePieces(cache, pages[i]->bytes.get(), on_disk.get()) | kHeaderPiece |
                     std::exchange(pages[i]->used_on_disk, 0);
      }
      AddParts(cache, *pages[i], differs[i], &parts);
    }
    return cache.store->WriteParts(parts);
  });
  lock.lock();
  for (size_t i = 0; i < pages.size(); ++i) {
    pages[i]->busy = false;
    if (error != 0) {
      pages[i]->dirty = true;
      pages[i]->differs = kAllPieces;  // nobody knows how far it came
    }
    ListIfUnused(cache, *pages[i]);
  }
  cache.changed.notify_all();
  return error;
}

// Neighbours that nobody has read. The lock is open while the store works; a page that can't be had isn't loaded then.
int Load(VaultPageCache& cache, Lock& lock, std::span<VaultCachedPage* const> pages) {
  struct Outcome {
    int error = VaultError::kOutOfMemory;
    PageCheck::Change change = PageCheck::Change::kNone;
  };
  std::vector<Outcome> outcomes(pages.size());
  std::vector<uint8_t*> bytes;
  for (const VaultCachedPage* page : pages) bytes.push_back(page->bytes.get());
  for (VaultCachedPage* page : pages) page->busy = true;
  lock.unlock();
  (void)WithoutThrowing([&] {
    const int unread = cache.store->ReadPages(pages[0]->number, bytes);
    for (size_t i = 0; i < pages.size(); ++i)
      outcomes[i].error =
          unread != 0 ? unread
                      : cache.check->AfterLoad(pages[i]->number, PageView(bytes[i]), &outcomes[i].change);
    return 0;
  });
  lock.lock();
  for (size_t i = 0; i < pages.size(); ++i) {
    const PageCheck::Change change = outcomes[i].change;
    pages[i]->busy = false;
    pages[i]->loaded = outcomes[i].error == 0;
    pages[i]->dirty = change == PageCheck::Change::kAllMustBeWritten;
    pages[i]->differs = change == PageCheck::Change::kNone     ? 0
                        : change == PageCheck::Change::kHeader ? kHeaderPiece
                                                               : kAllPieces;
  }
  cache.changed.notify_all();
  return outcomes[0].error;
}

// The least valuable of the pages that nobody has wanted for longest. The others get a second chance: looked at
// from the same end each time, the many bitmap pages of a large container would have to be walked for every page.
VaultCachedPage* ChooseVictim(VaultPageCache& cache) {
  constexpr int kCandidates = 8;
  VaultCachedPage* victim = nullptr;
  uint32_t lowest = UINT32_MAX;
  for (int i = 0; i < kCandidates && !cache.unused.empty() && lowest >= 2; ++i) {
    VaultCachedPage* page = cache.unused.back();
    const uint32_t weight = AgedWeight(cache, *page);
    if (weight < lowest) {
      victim = page;
      lowest = weight;
    }
    cache.unused.splice(cache.unused.begin(), cache.unused, page->place);
  }
  return victim;
}

// Lets one unused page leave. One that can't be written stays.
void EvictOne(VaultPageCache& cache, Lock& lock) try {
  VaultCachedPage* victim = ChooseVictim(cache);
  if (victim == nullptr) return;
  ++cache.tick;
  uint32_t number = victim->number;
  if (victim->dirty && Write(cache, lock, {victim}) != 0) return;
  // While it was written somebody may have taken it, or dropped it altogether.
  auto found = cache.pages.find(number);
  if (found == cache.pages.end() || !found->second.IsListed() || found->second.dirty) return;
  NoteLeft(cache, found->second);
  ForgetButPieces(cache, found->second);
} catch (const std::bad_alloc&) {  // another leaves with the next page that comes
}

VaultCachedPage& Make(VaultPageCache& cache, uint32_t number) {
  VaultCachedPage made;
  made.number = made.home = number;
  made.bytes = std::make_unique_for_overwrite<uint8_t[]>(cache.settings.page_size);
  made.unlisted.emplace_back();
  VaultCachedPage& page = cache.pages.emplace(number, std::move(made)).first->second;
  page.place = page.unlisted.begin();
  *page.place = &page;
  return page;
}

// Null when there is no memory for it.
VaultCachedPage* PinOrMake(VaultPageCache& cache, uint32_t number) {
  const auto found = cache.pages.find(number);
  VaultCachedPage* page = found != cache.pages.end() ? &found->second : nullptr;
  if (page != nullptr)
    ++page->weight;
  else if (WithoutThrowing([&] { return page = &Make(cache, number), 0; }) != 0)
    return nullptr;
  page->last_use = cache.tick;
  Pin(cache, *page);
  return page;
}

int MarkPieces(const PageHold& hold, uint32_t pieces) {
  VaultPageCache& cache = hold.cache();
  if (cache.settings.read_only) return VaultError::kReadOnly;
  Lock lock(cache.lock);
  hold.page()->dirty = true;
  hold.page()->differs |= pieces;
  return 0;
}

int ReadHeld(VaultPageCache& cache, Lock& lock, VaultCachedPage* page) {
  cache.changed.wait(lock, [page] { return !page->busy; });
  if (!page->loaded)
    if (int error = WithoutThrowing([&] { return Load(cache, lock, {&page, 1}); })) return error;
  if (cache.pages.size() > cache.capacity) EvictOne(cache, lock);
  return 0;
}

// For who will ask for each of them: the disk is asked once.
void LoadMissing(VaultPageCache& cache, uint32_t number, uint32_t count) {
  Lock lock(cache.lock);
  std::vector<VaultCachedPage*> pages;
  (void)WithoutThrowing([&] {
    pages.reserve(count);
    while (pages.size() < count && !cache.pages.contains(number + static_cast<uint32_t>(pages.size()))) {
      VaultCachedPage* const page = PinOrMake(cache, number + static_cast<uint32_t>(pages.size()));
      if (page == nullptr) break;
      pages.push_back(page);
    }
    return pages.empty() ? 0 : Load(cache, lock, pages);
  });
  for (VaultCachedPage* page : pages) Unpin(cache, *page);
}

}  // namespace

PageHold::PageHold(VaultPageCache* cache, VaultCachedPage* page)
    : cache_(cache), page_(page), view_(page->bytes.get()) {}

PageHold& PageHold::operator=(PageHold&& other) noexcept {
  if (this == &other) return *this;
  Release();
  cache_ = other.cache_;
  page_ = other.page_;
  view_ = other.view_;
  other.page_ = nullptr;
  return *this;
}

void PageHold::Release() {
  if (page_ == nullptr) return;
  Lock lock(cache_->lock);
  Unpin(*cache_, *page_);
  page_ = nullptr;
}

uint32_t PageHold::number() const {
  return page_->number;
}

uint32_t PageHold::home() const {
  Lock lock(cache_->lock);
  return page_->home;
}

void PageHold::SetHome(uint32_t home) {
  Lock lock(cache_->lock);
  page_->home = home;
}

void DeletePageCache::operator()(VaultPageCache* cache) const {
  delete cache;
}

PageCacheOwner VaultCacheStart(const PageCacheSettings& settings, PageStore* store, PageCheck* check) {
  PageCacheOwner cache(new VaultPageCache(settings, store, check));
  cache->capacity = settings.capacity;
  return cache;
}

int VaultCacheGetPage(VaultPageCache& cache, uint32_t number, PageHold* hold) {
  hold->Release();
  Lock lock(cache.lock);
  VaultCachedPage* const page = PinOrMake(cache, number);
  if (page == nullptr) return VaultError::kOutOfMemory;
  if (int error = ReadHeld(cache, lock, page)) {
    Unpin(cache, *page);
    return error;
  }
  *hold = PageHold(&cache, page);
  return 0;
}

int VaultCacheKeepPage(VaultPageCache& cache, uint32_t number, PageHold* hold) {
  hold->Release();
  Lock lock(cache.lock);
  VaultCachedPage* const page = PinOrMake(cache, number);
  if (page == nullptr) return VaultError::kOutOfMemory;
  *hold = PageHold(&cache, page);
  return 0;
}

int VaultCacheReadKept(PageHold* hold) {
  Lock lock(hold->cache().lock);
  const int error = ReadHeld(hold->cache(), lock, hold->page());
  lock.unlock();
  if (error != 0) hold->Release();
  return error;
}

bool VaultCacheHolds(VaultPageCache& cache, uint32_t number) {
  Lock lock(cache.lock);
  return cache.pages.contains(number);
}

size_t VaultCacheReadPast(VaultPageCache& cache, uint32_t number, uint32_t first,
                          std::span<const std::span<uint8_t>> parts) {
  size_t count = 0;
  uint32_t missing = 0;
  {
    Lock lock(cache.lock);
    while (count < parts.size() && IsGoodOnDisk(cache, number + static_cast<uint32_t>(count))) ++count;
    // The system reads ahead by itself for who reads one after the other.
    if (count == 0 && !cache.pages.contains(number - 1))
      while (missing < parts.size() && !cache.pages.contains(number + missing)) ++missing;
  }
  // A disk does several large things at a time; small ones cost more than one large one.
  const uint32_t page_size = cache.settings.page_size;
  const uint32_t at_once =
      page_size < kLargePage ? std::min({missing, kReadAtOnce / page_size, cache.capacity / 4}) : 0;
  if (missing > at_once) cache.store->WillRead(number + at_once, missing - at_once);
  if (at_once > 1) LoadMissing(cache, number, at_once);
  return count > 0 && cache.store->TryReadContents(number, first, parts.first(count)) ? count : 0;
}

bool VaultCacheGuess(VaultPageCache& cache, uint32_t teller, const PageRun& pages) {
  {
    Lock lock(cache.lock);
    if (cache.pages.contains(teller)) return false;
    if (!cache.guesses_right) return true;
  }
  cache.store->WillRead(teller, 1);
  cache.store->WillRead(pages.first, pages.count);
  return true;
}

void VaultCacheJudgeGuess(VaultPageCache& cache, bool was_right) {
  Lock lock(cache.lock);
  cache.guesses_right = was_right;
}

int VaultCacheNewPage(VaultPageCache& cache, uint32_t number, PageHold* hold) {
  hold->Release();
  if (cache.settings.read_only) return VaultError::kReadOnly;
  Lock lock(cache.lock);
  VaultCachedPage* const page = PinOrMake(cache, number);
  if (page == nullptr) return VaultError::kOutOfMemory;
  cache.changed.wait(lock, [page] { return !page->busy; });
  if (page->loaded && !page->dirty && (page->differs & ~kHeaderPiece) == 0 && page->pins == 1) {
    std::unique_ptr<uint8_t[]> bytes(new (std::nothrow) uint8_t[cache.settings.page_size]);
    page->knows_disk = bytes != nullptr;  // else it is written whole
    if (page->knows_disk) page->on_disk = std::exchange(page->bytes, std::move(bytes));
  } else if (!page->loaded) {
    page->knows_disk = cache.store->HoldsZeros(number);
    const auto left = cache.left_pieces.find(number);
    if (!page->knows_disk && left != cache.left_pieces.end() && !cache.store->Encrypts()) {
      page->knows_disk = true;
      page->used_on_disk = left->second;
    }
  }
  std::memset(page->bytes.get(), 0, cache.settings.page_size);
  page->loaded = true;
  page->dirty = true;
  page->differs = kAllPieces;
  page->home = number;
  *hold = PageHold(&cache, page);
  if (cache.pages.size() > cache.capacity) EvictOne(cache, lock);
  return 0;
}

int VaultCacheMarkDirty(const PageHold& page) {
  return MarkPieces(page, kAllPieces);
}

int VaultCacheMarkRangeDirty(const PageHold& page, uint32_t first, uint32_t length) {
  uint32_t pieces = kHeaderPiece;
  for (uint32_t piece = first / kPieceSize; piece * kPieceSize < first + length; ++piece)
    pieces |= 1u << piece;
  return MarkPieces(page, pieces);
}

int VaultCacheCopyPage(const PageHold& page, const PageHold& from) {
  const uint32_t size = page.cache().settings.page_size;
  uint8_t header[kPageHeaderSize];
  std::memcpy(header, from->bytes(), kPageHeaderSize);
  const PageView changed(header);
  changed.SetState(page->State());
  changed.SetLink(page->Link());
  changed.Set(PageOffset::kHome, page->Get<uint32_t>(PageOffset::kHome));
  std::memcpy(page->bytes(), header, kPageHeaderSize);
  uint32_t pieces = kHeaderPiece;
  for (uint32_t first = 0; first < size; first += kPieceSize) {
    const uint32_t begin = std::max(first, kPageHeaderSize);
    const uint32_t length = std::min(first + kPieceSize, size) - begin;
    if (std::memcmp(page->bytes() + begin, from->bytes() + begin, length) == 0) continue;
    std::memcpy(page->bytes() + begin, from->bytes() + begin, length);
    pieces |= 1u << (first / kPieceSize);
  }
  return MarkPieces(page, pieces);
}

uint32_t VaultCacheUsedPieces(const PageHold& page) {
  uint32_t pieces = kHeaderPiece;
  for (uint32_t first = kPieceSize; first < page.cache().settings.page_size; first += kPieceSize)
    if (!IsZero(page->bytes() + first, kPieceSize)) pieces |= 1u << (first / kPieceSize);
  return pieces;
}

int VaultCacheMarkUsedDirty(const PageHold& page) {
  return MarkPieces(page, VaultCacheUsedPieces(page));
}

int VaultCacheFlushPages(VaultPageCache& cache, std::vector<uint32_t> numbers) {
  std::sort(numbers.begin(), numbers.end());
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  std::vector<VaultCachedPage*> dirty;
  Lock lock(cache.lock);
  for (size_t next = 0; next < numbers.size(); ++next) {
    auto found = cache.pages.find(numbers[next]);
    if (found == cache.pages.end()) continue;
    if (found->second.busy) {
      cache.changed.wait(lock);
      dirty.clear();  // what was found before may have left meanwhile
      next = SIZE_MAX;
    } else if (found->second.dirty) {
      dirty.push_back(&found->second);
    }
  }
  return Write(cache, lock, dirty);
}

int VaultCacheFlushAll(VaultPageCache& cache) {
  constexpr size_t kPagesAtOnce = 64;
  Lock lock(cache.lock);
  std::vector<uint32_t> numbers;
  for (const VaultCachedPage* page : cache.unused)
    if (page->dirty) numbers.push_back(page->number);
  std::sort(numbers.begin(), numbers.end());
  for (size_t next = 0; next < numbers.size();) {
    std::vector<VaultCachedPage*> dirty;
    for (; next < numbers.size() && dirty.size() < kPagesAtOnce; ++next) {
      auto found = cache.pages.find(numbers[next]);
      if (found != cache.pages.end() && found->second.IsListed() && found->second.dirty)
        dirty.push_back(&found->second);
    }
    if (int error = Write(cache, lock, dirty)) return error;
  }
  return 0;
}

void VaultCacheWaitSole(const PageHold& page) {
  VaultPageCache& cache = page.cache();
  Lock lock(cache.lock);
  cache.changed.wait(lock, [&] { return page.page()->pins == 1 && !page.page()->busy; });
}

void VaultCachePrefer(const PageHold& page, uint32_t weight) {
  Lock lock(page.cache().lock);
  uint32_t& value = page.page()->weight;
  value += std::min(weight, 0x7FFFFFFF - std::min(value, 0x7FFFFFFFu));
}

bool VaultCacheRelease(VaultPageCache& cache, uint32_t number) {
  Lock lock(cache.lock);
  auto found = cache.pages.find(number);
  if (found == cache.pages.end()) return true;
  VaultCachedPage& page = found->second;
  if (!page.IsListed()) return false;
  page.weight = 1;
  if (page.dirty) ForgetButPieces(cache, page);
  return true;
}

bool VaultCacheDrop(VaultPageCache& cache, uint32_t number) {
  Lock lock(cache.lock);
  cache.left_pieces.erase(number);
  const auto found = cache.pages.find(number);
  if (found == cache.pages.end()) return true;
  if (!found->second.IsListed()) return false;
  Forget(cache, found->second);
  return true;
}

void VaultCacheDropFrom(VaultPageCache& cache, uint32_t first) {
  Lock lock(cache.lock);
  for (auto it = cache.pages.begin(); it != cache.pages.end();) {
    VaultCachedPage& page = (it++)->second;
    if (page.number >= first && page.IsListed()) Forget(cache, page);
  }
  std::erase_if(cache.left_pieces, [first](const auto& entry) { return entry.first >= first; });
}

int VaultCacheSetCapacity(VaultPageCache& cache, uint32_t capacity) {
  Lock lock(cache.lock);
  cache.capacity = capacity;
  while (cache.pages.size() > capacity && !cache.unused.empty()) {
    size_t before = cache.pages.size();
    EvictOne(cache, lock);
    if (cache.pages.size() >= before) break;
  }
  return 0;
}

uint32_t VaultCacheCapacity(const VaultPageCache& cache) {
  return cache.capacity;
}

PageCacheUse VaultCacheUse(VaultPageCache& cache) {
  Lock lock(cache.lock);
  uint32_t pages = static_cast<uint32_t>(cache.pages.size());
  return {pages, pages - static_cast<uint32_t>(cache.unused.size())};
}

}  // namespace tarn::vault
