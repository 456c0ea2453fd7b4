#include "vault/pages/recovery.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/pages/apply.h"
#include "vault/pages/sealed_pages.h"

namespace tarn::vault {

namespace {

// The journaled pages of commits that are to be applied once more. Refuses what isn't exactly what a commit leaves: half a
// replay would be worse than none.
class JournalReader {
 public:
  JournalReader(VaultContainer& container, const VaultBitmap& bitmap, const PageTypes& types)
      : container_(container),
        bitmap_(bitmap),
        types_(types),
        marker_(container.Header().Get32(HeaderOffset::kOpenMarker)),
        bytes_(container.page_size()) {}

  // Follows the chain from the page that a slot names.
  [[nodiscard]] int ReadChain(uint32_t head) {
    std::vector<JournaledPage> pages;
    for (uint32_t number = head; number != 0;) {
      if (!IsJournalPage(number)) return VaultError::kCorrupted;
      if (int error = container_.ReadPage(number, bytes_.data())) return error;
      if (int error = AddPage(number, &pages)) return error;
      number = PageView(bytes_.data()).Link();
    }
    return EndCommit(std::move(pages));
  }

  // Nothing is read when a page isn't as the seal has it.
  [[nodiscard]] int ReadSealed(const Seal& seal) {
    const uint32_t page_size = container_.page_size();
    const PageView page(bytes_.data());
    for (size_t i = 0; i < seal.pages.size(); ++i) {
      const auto [number, checksum] = seal.pages[i];
      if (!IsJournalPage(number)) return 0;
      if (int error = container_.ReadPage(number, bytes_.data())) return error;
      const bool is_whole = i < seal.journaled ? MatchesJournaled(types_, page, page_size, checksum)
                                               : MatchesData(page, page_size, checksum);
      if (!is_whole) return 0;
    }
    std::vector<JournaledPage> pages;
    for (uint32_t i = seal.journaled; i-- > 0;) {
      if (int error = container_.ReadPage(seal.pages[i].number, bytes_.data())) return error;
      if (int error = AddPage(seal.pages[i].number, &pages)) return error;
    }
    return EndCommit(std::move(pages));
  }

  const std::vector<std::vector<JournaledPage>>& commits() const { return commits_; }  // oldest page first
  // What applying them changes in place, and a crash may have left half written.
  const std::unordered_set<uint32_t>& torn() const { return torn_; }

 private:
  // The newest comes first.
  [[nodiscard]] int AddPage(uint32_t number, std::vector<JournaledPage>* pages) {
    const PageView page(bytes_.data());
    const uint8_t state = page.State();
    bool is_valid = seen_.insert(number).second && page.Generation() == marker_ &&
                    IsJournaledType(page.Type()) && state != PageState::kNone &&
                    (expected_ == PageState::kNone || expected_ == state) &&
                    (!IsCopy(state) || IsPageIntact(page, container_.page_size()));
    if (!is_valid) return VaultError::kCorrupted;
    if (IsCopy(state) && expected_ == PageState::kNone)
      if (int error = AddHome(page, number, pages)) return error;
    expected_ = state == PageState::kCopied           ? PageState::kCopy
                : state == PageState::kCopiedReleased ? PageState::kCopyReleased
                : state == PageState::kMovedFrom      ? PageState::kMovedTo
                                                      : PageState::kNone;
    if (MayBeTorn(page)) torn_.insert(number);
    if (state == PageState::kMovedTo) owners_.push_back(page.Owner());
    if (state == PageState::kMovedFrom) new_places_[number] = page.Link();
    pages->push_back({number, state, page.TypeByte(), page.Link()});
    return 0;
  }

  [[nodiscard]] int EndCommit(std::vector<JournaledPage> pages) {
    if (expected_ != PageState::kNone) return VaultError::kCorrupted;
    for (uint32_t owner : owners_) torn_.insert(new_places_.contains(owner) ? new_places_[owner] : owner);
    std::reverse(pages.begin(), pages.end());
    commits_.push_back(std::move(pages));
    return 0;
  }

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
  const PageTypes& types_;
  const uint32_t marker_;
  std::vector<uint8_t> bytes_;
  std::vector<std::vector<JournaledPage>> commits_;
  uint8_t expected_ = PageState::kNone;  // of the page that the last one cannot do without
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

int Apply(VaultContainer& container, VaultBitmap& bitmap, const PageTypes& types,
          const JournalReader& journal) {
  PageCacheOwner cache = StartCache(container, bitmap);
  for (const std::vector<JournaledPage>& pages : journal.commits()) {
    CommitWork work{*cache, bitmap};
    work.is_replay = true;
    work.is_held = [](uint32_t) { return false; };
    if (int error = ApplyJournal(work, types, pages, nullptr)) return error;
    for (uint32_t number : work.bitmap_pages) {  // as in VaultBitmapRecount
      PageHold page;
      if (int error = VaultCacheGetPage(*cache, number, &page)) return error;
      if (int error = VaultCacheMarkDirty(page)) return error;
    }
  }
  return VaultCacheFlushAll(*cache);
}

// Commits that are applied together, and what the header says when they are in place.
struct Replay {
  JournalReader journal;
  uint64_t seals_over = 0;
};

// The next replay may change pages by which this one's commits are known.
int EndReplay(VaultContainer& container, const Replay& replay) {
  if (int error = container.Barrier(BarrierPoint::kRecoveredPages)) return error;
  if (int error = container.WriteHeader([&replay](HeaderPage& header) {
        for (uint32_t i = 0; i < kSlotCount; ++i) header.SetSlot(i, 0);
        header.Set(HeaderOffset::kSealsOver, replay.seals_over);
      }))
    return error;
  return container.Barrier(BarrierPoint::kRecoveredHeader);
}

// The system may have all this in its memory only: a flush failed, or whoever wrote it was killed and only knew which files
// to flush. What is applied can be torn, and then the disk has to know the commit.
int WriteAgain(VaultContainer& container, const Seal& seal) {
  std::vector<uint8_t> page(container.page_size());
  for (const SealedPage& sealed : seal.pages) {
    if (int error = container.ReadPage(sealed.number, page.data())) return error;
    if (int error = container.WriteParts({{sealed.number, page.data(), 0, container.page_size()}}))
      return error;
  }
  uint64_t ticket = 0;
  return container.WriteSeal(seal, &ticket);
}

// Those of the slots, and each sealed one.
int FindCommits(VaultContainer& container, const VaultBitmap& bitmap, const PageTypes& types,
                std::vector<Replay>* replays) {
  const HeaderPage header = container.Header();
  const JournalReader reader(container, bitmap, types);
  replays->push_back({reader, header.Get<uint64_t>(HeaderOffset::kSealsOver)});
  for (uint32_t i = 0; i < kSlotCount; ++i)
    if (header.Slot(i) != 0)
      if (int error = replays->back().journal.ReadChain(header.Slot(i))) return error;
  for (const Seal& seal : ReadSeals(header)) {
    Replay replay{reader, seal.number};
    if (int error = replay.journal.ReadSealed(seal)) return error;
    if (replay.journal.commits().empty()) continue;
    if (int error = WriteAgain(container, seal)) return error;
    // One before it that doesn't match any more is over, and may match again when the power fails.
    if (replays->size() == 1) replays->front().seals_over = seal.number - 1;
    replays->push_back(std::move(replay));
  }
  return 0;
}

int ApplyCommits(VaultContainer& container, VaultBitmap& bitmap, const PageTypes& types) {
  std::vector<Replay> replays;
  if (int error = FindCommits(container, bitmap, types, &replays)) return error;
  // The process that crashed may have left all this in the system's memory only. What is applied now can be torn,
  // and then the disk has to know the slots.
  if (int error = container.WriteHeader([over = replays.front().seals_over](HeaderPage& header) {
        header.Set(HeaderOffset::kSealsOver, over);
      }))
    return error;
  if (int error = container.Barrier(BarrierPoint::kTakenOver)) return error;
  std::unordered_set<uint32_t> torn;
  for (const Replay& replay : replays)
    torn.insert(replay.journal.torn().begin(), replay.journal.torn().end());
  VaultBitmapRecover(bitmap, [torn](uint32_t number) { return torn.contains(number); });
  for (size_t i = 0; i < replays.size(); ++i) {
    if (i > 0)
      if (int error = EndReplay(container, replays[i - 1])) return error;
    if (int error = Apply(container, bitmap, types, replays[i].journal)) return error;
  }
  return 0;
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
    header.ForgetCommits();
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
