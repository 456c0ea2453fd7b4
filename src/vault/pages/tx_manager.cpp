#include "vault/pages/tx_manager.h"

#include <algorithm>

#include "platform/errors.h"
#include "vault/errors.h"
#include "vault/pages/tx_state.h"

namespace tarn::vault {

namespace {

constexpr uint64_t kLeastWorth = 64;  // a few pages come and go with every commit
constexpr size_t kMostSpares = 16;

}  // namespace

VaultTxManager::VaultTxManager(VaultContainer& of, VaultBitmap& its_bitmap, VaultPageCache& its_cache,
                               TxManagerSettings given)
    : container(of),
      bitmap(its_bitmap),
      cache(its_cache),
      settings(std::move(given)),
      compaction_threshold(settings.compaction_threshold) {}

VaultTxManager::~VaultTxManager() {
  container.SetFailureHook(nullptr);
}

VaultTx* VaultTxManager::OtherOwner(uint32_t number, const VaultTx* tx) const {
  auto found = locks.find(number);
  return found == locks.end() || found->second.owner == tx ? nullptr : found->second.owner;
}

const CommittedPage* VaultTxManager::Unfinished(uint32_t number) const {
  auto found = committed.find(number);
  return found == committed.end() ? nullptr : &found->second;
}

const CommittedPage* VaultTxManager::Unapplied(uint32_t number) const {
  const CommittedPage* page = Unfinished(number);
  return page != nullptr && page->commit->stage == VaultTx::Stage::kRunning ? page : nullptr;
}

VaultPageLock* VaultTxManager::LockOf(const VaultTx& tx, uint32_t number) {
  auto found = locks.find(number);
  return found == locks.end() || found->second.owner != &tx ? nullptr : &found->second;
}

VaultPageLock& VaultTxManager::Take(VaultTx& tx, uint32_t number, uint8_t type, uint8_t state) {
  VaultPageLock& page = locks[number];
  // Then it was free when TrimPages took it, and is given out by now.
  if (page.owner != nullptr && page.owner != &tx) {
    std::erase(page.owner->pages, number);
    page = {};
  }
  ++page.count;
  if (page.owner != nullptr) return page;
  page.owner = &tx;
  page.taken = tx.taken++;
  page.type = type;
  page.state = state;
  tx.pages.push_back(number);
  return page;
}

int VaultTxManager::WaitForPage(VaultTx& tx, uint32_t number, PageAccess access, Lock& lock) {
  for (;;) {
    if (int error = container.failure()) return error;
    VaultTx* owner = OtherOwner(number, &tx);
    if (owner == nullptr) {
      const CommittedPage* page = Unapplied(number);
      const bool may_see = page == nullptr || (page->place != 0 && (tx.joins || access == PageAccess::kRead));
      if (may_see) return 0;
      if (int error = WaitForRound(page->commit->round, lock)) return error;
      continue;
    }
    for (const VaultTx* waits = owner; waits != nullptr; waits = waits->waits_for)
      if (waits == &tx) return VaultError::kSharingViolation;
    tx.waits_for = owner;
    ++waiting_for_pages;
    changed.wait(lock);
    --waiting_for_pages;
    tx.waits_for = nullptr;
  }
}

int VaultTxManager::EndCleared() {
  std::vector<VaultTx*> ending;
  {
    Lock lock(mutex);
    for (VaultTx* commit : applied) {
      bool is_over = commit->stage == VaultTx::Stage::kApplied && commit->cleared_barrier != 0 &&
                     container.IsCovered(commit->cleared_barrier, BarrierPoint::kSlotCleared);
      if (!is_over) continue;
      commit->stage = VaultTx::Stage::kEnding;
      ending.push_back(commit);
    }
  }
  for (VaultTx* commit : ending) {
    std::vector<uint32_t> pages = commit->free_at_end;
    {
      Lock lock(mutex);
      for (const JournaledPage& page : commit->journal) {
        if (page.state == PageState::kCopy && spares.size() < kMostSpares &&
            VaultCacheRelease(cache, page.number))
          spares.emplace(page.link, page.number);
        else if (IsFreedByCommit(page.state))
          pages.push_back(page.number);
        if (auto found = committed.find(page.number);
            found != committed.end() && found->second.commit == commit)
          committed.erase(found);
      }
      for (const auto& [number, owner] : commit->adopted)
        if (auto found = committed.find(number); found != committed.end() && found->second.commit == commit)
          committed.erase(found);
    }
    if (int error = FreeCommitted(std::move(pages))) return error;
    End(commit);
  }
  return 0;
}

int VaultTxManager::FreePages(VaultTx& tx, const std::vector<uint32_t>& pages, uint32_t taken) {
  {
    Lock lock(mutex);
    ReleaseLocks(tx, taken);
  }
  changed.notify_all();
  int error = FreePages(pages);
  return error != 0 ? Fail(error) : 0;
}

void VaultTxManager::ReleaseLocks(VaultTx& tx, uint32_t taken) {
  std::erase_if(tx.pages, [this, taken](uint32_t number) {
    auto lock = locks.find(number);
    if (lock->second.taken < taken) return false;
    locks.erase(lock);
    return true;
  });
}

int VaultTxManager::FreePages(const std::vector<uint32_t>& pages) {
  for (uint32_t number : pages) {
    VaultCacheRelease(cache, number);
    if (int error = VaultBitmapFreePage(bitmap, number)) return error;
  }
  return 0;
}

int VaultTxManager::FreeCommitted(std::vector<uint32_t> pages) {
  std::vector<uint32_t> left;
  {
    Lock lock(mutex);
    pages.insert(pages.end(), still_read.begin(), still_read.end());
    still_read.clear();
  }
  for (uint32_t number : pages) {
    if (!VaultCacheRelease(cache, number))
      left.push_back(number);
    else if (int error = VaultBitmapFreePage(bitmap, number))
      return Fail(error);
  }
  Lock lock(mutex);
  still_read.insert(still_read.end(), left.begin(), left.end());
  return 0;
}

uint32_t VaultTxManager::TakeSpare(uint32_t home) {
  Lock lock(mutex);
  const auto spare = spares.find(home);
  if (spare == spares.end()) return 0;
  const uint32_t number = spare->second;
  spares.erase(spare);
  return number;
}

int VaultTxManager::FreeSpares() {
  std::vector<uint32_t> pages;
  {
    Lock lock(mutex);
    for (const auto& [home, number] : spares) pages.push_back(number);
    spares.clear();
  }
  const int error = FreePages(pages);
  return error != 0 ? Fail(error) : 0;
}

int VaultTxManager::GiveBackRoom(bool may_use_reserve, bool* has_found_some) {
  {
    Lock lock(mutex);
    *has_found_some = !spares.empty() || (!to_trim.empty() && !is_paused);  // which TrimPages leaves alone
  }
  TrimPages(1);
  if (int error = FreeSpares()) return error;
  if (!*has_found_some) VaultBitmapGiveBackRoom(bitmap, may_use_reserve, has_found_some);
  return 0;
}

// A full container may only look full: commits that count still keep their working copies.
int VaultTxManager::FindRoom(const std::function<int()>& take, bool may_use_reserve) {
  constexpr int kMostTries = 50;  // or two that find too little could take it from each other for ever
  for (int tries = 1;; ++tries) {
    const bool may_try_again = tries < kMostTries;
    Lock lock(mutex);
    const uint64_t had_ended = ended;
    lock.unlock();
    const int error = take();
    if (error != VaultError::kVaultFull && error != platform::SystemError::kDiskFull) return error;
    bool has_found_some = false;
    if (int failed = GiveBackRoom(false, &has_found_some)) return failed;
    if (has_found_some && may_try_again) continue;
    lock.lock();
    if (ended != had_ended && may_try_again) continue;  // and has given its pages back since
    if (applied_rounds != last_round) {
      if (int failed = WaitForRound(last_round, lock)) return failed;
      continue;
    }
    if (!applied.empty()) {
      if (int failed = Advance(*applied.front(), lock)) return failed;
      continue;
    }
    lock.unlock();
    if (may_use_reserve)
      if (int failed = GiveBackRoom(true, &has_found_some)) return failed;
    if (!has_found_some || !may_try_again) return error;
  }
}

VaultTx& VaultTxManager::Make() {
  VaultTx& tx = transactions.emplace_back(*this);
  tx.place = std::prev(transactions.end());
  return tx;
}

void VaultTxManager::End(VaultTx* tx) {
  Lock lock(mutex);
  const bool is_idle = Remove(tx);
  lock.unlock();
  changed.notify_all();
  if (is_idle) ConsiderCompaction();
}

bool VaultTxManager::Remove(VaultTx* tx) {
  ReleaseLocks(*tx);
  ++ended;
  if (waiting_for_pages > 0)  // each open file with changes has a transaction
    for (VaultTx* other : running)
      if (other->waits_for == tx) other->waits_for = nullptr;
  std::erase(applied, tx);
  const bool is_idle = running.erase(tx) > 0 && running.empty();
  transactions.erase(tx->place);
  return is_idle;
}

void VaultTxManager::Abandon(VaultTx* tx) {
  Lock lock(mutex);
  running.erase(tx);
}

// Each page is locked meanwhile, so that nobody puts bytes where a hole is being made. Who pauses may be about to encrypt
// them: then no zeros are left.
void VaultTxManager::TrimPages(size_t least) {
  std::vector<uint32_t> pages;
  VaultTx* holder = nullptr;
  {
    Lock lock(mutex);
    if (to_trim.size() < least || is_paused) return;
    pages.swap(to_trim);
    if (!container.Trims()) return;
    holder = &Make();
    ++trimming;
  }
  (void)WithoutThrowing([&] { return TrimPages(*holder, pages), 0; });  // else they keep their room
  {
    Lock lock(mutex);
    --trimming;
  }
  End(holder);
}

void VaultTxManager::TrimPages(VaultTx& holder, const std::vector<uint32_t>& pages) {
  for (uint32_t number : pages) {
    {
      Lock lock(mutex);
      if (locks.contains(number) || Unapplied(number) != nullptr) continue;  // it is being changed: let it be
      Take(holder, number, PageType::kNone, PageState::kNone);
    }
    TrimPage(holder, number);
    {
      Lock lock(mutex);
      ReleaseLocks(holder);
    }
    changed.notify_all();
  }
}

// A free page keeps its room for the next one. Pages of data become free without a lock, but none does while it is held: so
// it is looked at again. One that can't be read is the affair of who needs it.
void VaultTxManager::TrimPage(const VaultTx& holder, uint32_t number) {
  const auto is_committed = [&] {
    PageUse use;
    if (number >= container.page_count() || VaultBitmapGetPageState(bitmap, number, &use) != 0) return false;
    Lock lock(mutex);
    return use == PageUse{.committed = true} && LockOf(holder, number) != nullptr;
  };
  PageHold page;
  if (!is_committed() || VaultCacheGetPage(cache, number, &page) != 0 || !is_committed()) return;
  if (IsTrimmedType(page->Type())) container.TrimPage(number, VaultCacheUsedPieces(page));
}

void VaultTxManager::ConsiderCompaction() try {
  std::unique_lock lock(compaction_mutex);
  const uint64_t threshold = compaction_threshold;
  const auto ask = may_compact;
  const auto tell = wake;
  lock.unlock();
  if (threshold == 0 || !tell) return;
  uint32_t free = FreeSoon();  // first: what becomes free meanwhile may count twice, but not be missed
  const BitmapCounts counts = VaultBitmapCounts(bitmap);
  free += counts.free;
  const uint64_t worth = std::max(kLeastWorth, (counts.total - counts.first_page) * threshold / 100);
  if (free - std::min(counts.reserve, counts.free) > worth && (!ask || ask())) tell(free);
} catch (const std::bad_alloc&) {  // the next one to end does it
}

uint32_t VaultTxManager::FreeSoon() {
  Lock lock(mutex);
  uint32_t pages = 0;
  for (const VaultTx* commit : applied) pages += commit->gives_back;
  return pages;
}

void VaultTxManager::TellActivity() {
  std::unique_lock lock(compaction_mutex);
  const auto tell = activity;
  lock.unlock();
  if (tell) tell();
}

int VaultTxManager::Fail(int error) {
  return container.Fail(error);
}

void DeleteTxManager::operator()(VaultTxManager* manager) const {
  delete manager;
}

TxManagerOwner VaultTxManagerStart(VaultContainer& container, VaultBitmap& bitmap, VaultPageCache& cache,
                                   TxManagerSettings settings) {
  TxManagerOwner manager(new VaultTxManager(container, bitmap, cache, std::move(settings)));
  VaultTxManager* waiting = manager.get();
  container.SetFailureHook([waiting] {
    VaultTxManager::Lock lock(waiting->mutex);
    waiting->changed.notify_all();
  });
  VaultBitmapSetStaleHook(bitmap, [types = waiting->settings.types, size = container.page_size()](
                                      PageView page, PageCheck::Change* change) {
    return FixStalePage(types, size, page, change);
  });
  return manager;
}

int VaultTxManagerFinishCommits(VaultTxManager& manager) {
  VaultTxManager::Lock lock(manager.mutex);
  if (int error = manager.WaitForRound(manager.last_round, lock)) return error;
  while (!manager.applied.empty())
    if (int error = manager.Advance(*manager.applied.front(), lock)) return error;
  lock.unlock();
  if (int error = manager.FreeSpares()) return error;
  const int error = manager.FreeCommitted({});
  return error != 0 ? error : manager.container.failure();
}

int VaultTxManagerAwaitRound(VaultTxManager& manager, uint64_t round) {
  VaultTxManager::Lock lock(manager.mutex);
  return manager.WaitForRound(std::min(round, manager.last_round), lock);
}

int VaultTxManagerAwaitPage(VaultTxManager& manager, uint32_t number) {
  VaultTxManager::Lock lock(manager.mutex);
  const CommittedPage* const page = manager.Unapplied(number);
  return page != nullptr ? manager.WaitForRound(page->commit->round, lock) : 0;
}

void VaultTxManagerTrimPages(VaultTxManager& manager) {
  manager.TrimPages(1);
}

int VaultTxManagerPause(VaultTxManager& manager, bool yields) {
  VaultTxManager::Lock lock(manager.mutex);
  // Nobody works any more on what was committed for later, and nothing else may end it.
  if (int error = manager.WaitForRound(manager.last_round, lock)) return error;
  ++manager.waits_to_begin;
  manager.changed.wait(lock, [&manager] { return !manager.is_paused || !manager.pause_yields; });
  --manager.waits_to_begin;
  const auto is_busy = [&manager] { return manager.is_paused || !manager.running.empty(); };
  manager.changed.wait(lock, [&] { return manager.trimming == 0 || is_busy(); });
  if (is_busy()) return VaultError::kSharingViolation;
  manager.still_pages.Close();
  manager.is_paused = true;
  manager.pause_yields = yields;
  return 0;
}

void VaultTxManagerResume(VaultTxManager& manager) {
  VaultTxManager::Lock lock(manager.mutex);
  manager.still_pages.Open();
  manager.is_paused = false;
  lock.unlock();
  manager.changed.notify_all();
}

int VaultTxManagerFail(VaultTxManager& manager, int error) {
  return manager.Fail(error);
}

StillPages::StillPages(VaultTxManager& manager) : container_(manager.container), pass_(manager.still_pages) {}

uint32_t VaultTxManagerActive(VaultTxManager& manager) {
  VaultTxManager::Lock lock(manager.mutex);
  return static_cast<uint32_t>(manager.running.size());
}

void VaultTxManagerSetCompaction(VaultTxManager& manager, uint32_t threshold,
                                 std::function<bool()> may_compact) {
  std::lock_guard lock(manager.compaction_mutex);
  manager.compaction_threshold = threshold;
  manager.may_compact = std::move(may_compact);
}

void VaultTxManagerSetWakeEvent(VaultTxManager& manager, std::function<void(uint32_t free)> wake) {
  std::lock_guard lock(manager.compaction_mutex);
  manager.wake = std::move(wake);
}

void VaultTxManagerSetActivityEvent(VaultTxManager& manager, std::function<void()> begun) {
  std::lock_guard lock(manager.compaction_mutex);
  manager.activity = std::move(begun);
}

bool VaultIsPageLocked(VaultTxManager& manager, uint32_t number, uint8_t* state) {
  VaultTxManager::Lock lock(manager.mutex);
  auto found = manager.locks.find(number);
  if (found == manager.locks.end()) return false;
  if (state != nullptr) *state = found->second.state;
  return true;
}

}  // namespace tarn::vault
