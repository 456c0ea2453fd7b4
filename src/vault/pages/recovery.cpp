#include "vault/pages/recovery.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/pages/apply.h"

namespace tarn::vault {

namespace {

// Reads the pages that a slot's commit journaled, and refuses the chain if it is not exactly what a commit
// leaves: half a replay would be worse than none.
class ChainReader {
 public:
  ChainReader(VaultContainer& container, const VaultBitmap& bitmap, uint32_t marker)
      : container_(container), bitmap_(bitmap), marker_(marker), bytes_(container.page_size()) {}

  // Oldest first.
  [[nodiscard]] int Read(uint32_t head, std::vector<JournaledPage>* pages) {
    uint8_t expected = PageState::kNone;  // of the page that the last one cannot do without
    for (uint32_t number = head; number != 0;) {
      if (!IsJournalPage(number) || !seen_.insert(number).second) return VaultError::kCorrupted;
      if (int error = container_.ReadPage(number, bytes_.data())) return error;
      PageView page(bytes_.data());
      const uint8_t state = page.State();
      bool is_valid = page.Generation() == marker_ && IsJournaledType(page.Type()) &&
                      state != PageState::kNone && (expected == PageState::kNone || expected == state) &&
                      (!IsCopy(state) || IsPageIntact(page, container_.page_size()));
      if (!is_valid) return VaultError::kCorrupted;
      if (IsCopy(state) && expected == PageState::kNone)
        if (int error = AddHome(page, number, pages)) return error;
      expected = state == PageState::kCopied           ? PageState::kCopy
                 : state == PageState::kCopiedReleased ? PageState::kCopyReleased
                 : state == PageState::kMovedFrom      ? PageState::kMovedTo
                                                       : PageState::kNone;
      if (MayBeTorn(page)) torn_.insert(number);
      if (state == PageState::kMovedTo) owners_.push_back(page.Owner());
      if (state == PageState::kMovedFrom) new_places_[number] = page.Link();
      pages->push_back({number, state, page.TypeByte(), page.Link()});
      number = page.Link();
    }
    for (uint32_t owner : owners_) torn_.insert(new_places_.contains(owner) ? new_places_[owner] : owner);
    std::reverse(pages->begin(), pages->end());
    return expected == PageState::kNone ? 0 : VaultError::kCorrupted;
  }

  // What applying changes in place, and a crash may have left half written.
  const std::unordered_set<uint32_t>& torn() const { return torn_; }

 private:
  static bool IsCopy(uint8_t state) { return state == PageState::kCopy || state == PageState::kCopyReleased; }

  // Journals have named the home page by itself, in front of its copy; now the copy names it.
  [[nodiscard]] int AddHome(PageView copy, uint32_t number, std::vector<JournaledPage>* pages) {
    const uint32_t home = copy.Get<uint32_t>(PageOffset::kHome);
    if (!IsJournalPage(home)) return VaultError::kCorrupted;
    const bool is_kept = copy.State() == PageState::kCopy;
    if (is_kept) torn_.insert(home);
    pages->push_back(
        {home, is_kept ? PageState::kCopied : PageState::kCopiedReleased, copy.TypeByte(), number});
    return 0;
  }

  bool IsJournalPage(uint32_t number) const {
    uint32_t bitmap_page = VaultBitmapPageFor(bitmap_, number);
    return number < container_.page_count() && bitmap_page != 0 && bitmap_page != number;
  }
  static bool IsJournaledType(uint8_t type) {
    return type >= PageType::kRecords && type <= PageType::kDataIndex;
  }
  static bool MayBeTorn(PageView page) {
    return page.State() == PageState::kCopied ||
           (page.State() == PageState::kNew && page.Type() == PageType::kDataLeaf);
  }

  VaultContainer& container_;
  const VaultBitmap& bitmap_;
  const uint32_t marker_;
  std::vector<uint8_t> bytes_;
  std::unordered_set<uint32_t> seen_;
  std::unordered_set<uint32_t> torn_;
  std::vector<uint32_t> owners_;  // of moved pages: their references are replaced in place
  std::unordered_map<uint32_t, uint32_t> new_places_;
};

PageCacheOwner StartCache(VaultContainer& container, VaultBitmap& bitmap) {
  const uint32_t page_size = container.page_size();
  PageCacheSettings settings{
      .page_size = page_size, .capacity = UsualCacheCapacity(page_size), .whole_pages = true};
  PageCacheOwner cache = VaultCacheStart(settings, &container, VaultBitmapCheck(bitmap));
  VaultBitmapSetCache(bitmap, cache.get());
  return cache;
}

int ApplyCommits(VaultContainer& container, VaultBitmap& bitmap, const PageTypes& types) {
  const HeaderPage header = container.Header();
  ChainReader reader(container, bitmap, header.Get32(HeaderOffset::kOpenMarker));
  std::vector<std::vector<JournaledPage>> commits;
  for (uint32_t i = 0; i < kSlotCount; ++i)
    if (header.Slot(i) != 0)
      if (int error = reader.Read(header.Slot(i), &commits.emplace_back())) return error;
  // The process that crashed may have left all this in the system's memory only. What is applied now can be torn,
  // and then the disk has to know the slots.
  if (int error = container.WriteHeader([](HeaderPage&) {})) return error;
  if (int error = container.Barrier(BarrierPoint::kTakenOver)) return error;

  VaultBitmapRecover(bitmap, [torn = reader.torn()](uint32_t number) { return torn.contains(number); });
  PageCacheOwner cache = StartCache(container, bitmap);
  for (const std::vector<JournaledPage>& pages : commits) {
    CommitWork work{*cache, bitmap};
    work.is_replay = true;
    work.is_held = [](uint32_t) { return false; };
    if (int error = ApplyJournal(work, types, pages, nullptr)) return error;
  }
  return VaultCacheFlushAll(*cache);
}

BitmapOwner StartBitmap(VaultContainer& container, const PageTypes& types) {
  BitmapOwner bitmap = VaultBitmapStart(container, container.Header().Get32(HeaderOffset::kOpenMarker));
  VaultBitmapSetStaleHook(*bitmap,
                          [&types, size = container.page_size()](PageView page, PageCheck::Change* change) {
                            return FixStalePage(types, size, page, change);
                          });
  return bitmap;
}

}  // namespace

int VaultReplay(VaultContainer& container, const PageTypes& types) {
  BitmapOwner bitmap = StartBitmap(container, types);
  return ApplyCommits(container, *bitmap, types);
}

namespace {

int Recover(VaultContainer& container, const PageTypes& types) {
  BitmapOwner bitmap = StartBitmap(container, types);
  if (int error = ApplyCommits(container, *bitmap, types)) return error;

  // Read anew under another marker, the bitmap forgets what was never committed. Counted under the old one, it
  // would carry that into the next crash.
  uint32_t marker = 0;
  if (int error = DrawOpenMarker(VaultBitmapGeneration(*bitmap), &marker)) return error;
  VaultBitmapSetGeneration(*bitmap, marker);
  PageCacheOwner cache = StartCache(container, *bitmap);
  if (int error = VaultBitmapRecount(*bitmap)) return error;
  if (int error = VaultCacheFlushAll(*cache)) return error;
  if (int error = container.Barrier(BarrierPoint::kRecoveredPages)) return error;

  const BitmapCounts counts = VaultBitmapCounts(*bitmap);
  int error = container.WriteHeader([&](HeaderPage& header) {
    StoreBitmapCounts(counts, &header);
    header.Set32(HeaderOffset::kOpenMarker, marker);
    for (uint32_t i = 0; i < kSlotCount; ++i) header.SetSlot(i, 0);
  });
  return error != 0 ? error : container.Barrier(BarrierPoint::kRecoveredHeader);
}

}  // namespace

int VaultRecover(VaultContainer& container, const PageTypes& types) {
  container.SetRecovers(true);
  const int error = Recover(container, types);
  container.SetRecovers(false);
  return error;
}

int DrawOpenMarker(uint32_t old_marker, uint32_t* marker) {
  do {
    if (int error = VaultRandom32(marker)) return error;
  } while (*marker == 0 || *marker == old_marker);
  return 0;
}

}  // namespace tarn::vault
