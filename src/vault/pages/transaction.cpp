/*
 * Gives a transaction its view of the container's pages and records what it makes, changes, moves
 * and frees. The shared state is the manager's table of page locks, guarded by its mutex: an entry
 * in state kNone is merely locked, other states say what became of the page, and a link ties a
 * page to its copy or new place. A request is first resolved through that table and the commits
 * not yet applied, then served by the cache, with the mutex let go in between. To change a page, a
 * caller acquires it for change, makes it writable and only then touches its bytes. Commit and
 * rollback work from the entries, the hooks and the adopted owners gathered here.
 */
#include "vault/pages/transaction.h"

#include <cstring>

#include "platform/errors.h"
#include "vault/errors.h"
#include "vault/pages/tx_state.h"

namespace tarn::vault {

namespace {

using Lock = VaultTxManager::Lock;

// All but checksum, link and home: those are being set just now when the page is itself a copy, and its round is written.
void CopyMeant(PageView from, PageView to, uint32_t page_size) {
  // The source's generation comes along in the first range; MakeCopy puts the current one over it
  // with Stamp.
  const std::pair<uint32_t, uint32_t> parts[] = {{PageOffset::kGeneration, PageOffset::kLink},
                                                 {PageOffset::kNext, page_size}};
  for (const auto& [first, end] : parts) std::memcpy(to.bytes() + first, from.bytes() + first, end - first);
}

// What a crash before the commit leaves of the page tells what to do with it.
void Stamp(const VaultTx& tx, const PageHold& page, uint8_t state) {
  page->SetState(state);
  page->SetGeneration(VaultBitmapGeneration(tx.manager.bitmap));
}

int Allocate(VaultTxManager& manager, PageWish wish, uint32_t* number) {
  return manager.FindRoom([&] { return VaultBitmapAllocate(manager.bitmap, wish, number); });
}

PageWish WishFor(uint8_t type) {
  return (type & PageType::kMask) == PageType::kData ? PageWish::kData : PageWish::kSmall;
}

// For a page that was allocated but not yet entered with Take, so the transaction has no record of
// it. The caller's error comes back unless the freeing fails too; that makes the manager fail.
int GiveBack(VaultTxManager& manager, uint32_t number, int error) {
  int failed = VaultBitmapFreePage(manager.bitmap, number);
  return failed != 0 ? manager.Fail(failed) : error;
}

int CheckWritable(const VaultTxManager& manager) {
  return manager.container.read_only() ? VaultError::kReadOnly : manager.container.failure();
}

// The page that a number stands for inside the transaction, and the one that its bytes are meant for.
struct SeenPage {
  uint32_t number = 0;
  uint32_t home = 0;
  bool is_shared = false;  // a copy that is free again some time after its commit is applied
  bool operator==(const SeenPage&) const = default;
};

// If page 7 has its working copy in 20, the entries are 7 (kCopied, link 20) and 20 (kCopy, link
// 7), and asking for either number gives number 20, home 7. If 7 was moved to 20, the result is 20
// for both, since the bytes now belong there. Other states of its own leave the number as it is.
int FindSeenPage(VaultTx& tx, uint32_t number, SeenPage* seen) {
  VaultTxManager& manager = tx.manager;
  Lock lock(manager.mutex);
  const VaultPageLock* own = manager.LockOf(tx, number);
  const uint8_t state = own != nullptr ? own->state : uint8_t{PageState::kNone};
  *seen = {number, number};
  if (state == PageState::kCopied) *seen = {own->link, number};
  if (state == PageState::kCopy) *seen = {number, own->link};
  if (state == PageState::kMovedFrom) *seen = {own->link, own->link};
  if (state != PageState::kNone) return 0;
  // Reached only when the transaction has not changed the page itself. A commit that is not
  // applied yet may have the valid bytes elsewhere; where it names no place, its round has to
  // finish first, and then the table is asked anew.
  while (const CommittedPage* page = manager.Unapplied(number)) {
    if (page->place != 0) {
      *seen = {page->place, number, page->place != number};
      return 0;
    }
    if (int error = manager.WaitForRound(page->commit->round, lock)) return error;
  }
  return 0;
}

int ReadSeenPage(VaultTx& tx, uint32_t number, SeenPage* seen, PageHold* page) {
  VaultPageCache& cache = tx.manager.cache;
  if (int error = FindSeenPage(tx, number, seen)) return error;
  // The same answer before and after the hold shows that the copy was still in use when it was
  // held, and only then is it read. If the answer went from 20 to 31 meanwhile, the next turn
  // holds 31 and asks again; if it went back to the page itself, the loop ends.
  while (seen->is_shared) {
    const SeenPage before = *seen;
    if (int error = VaultCacheKeepPage(cache, before.number, page)) return error;
    if (int error = FindSeenPage(tx, number, seen)) return error;  // it may have been free before it was held
    if (*seen == before) return VaultCacheReadKept(page);
  }
  return VaultCacheGetPage(cache, seen->number, page);
}

// Readers leave no entry in the lock table; what protects them is the hold. So the table is
// checked once before the page is fetched and once more when it is held. From then on a
// transaction that locks the page waits in LockPage until the hold is gone.
int ReadPage(VaultTx& tx, uint32_t number, PageHold* page) {
  VaultTxManager& manager = tx.manager;
  for (;;) {
    {
      Lock lock(manager.mutex);
      if (int error = manager.WaitForPage(tx, number, PageAccess::kRead, lock)) return error;
    }
    if (int error = VaultTxGetPage(tx, number, page)) return error;
    // Whoever locked the page before it was held would change it under the reader.
    Lock lock(manager.mutex);
    if (manager.OtherOwner(number, &tx) == nullptr) return 0;
    lock.unlock();
    // The hold must go before the next wait: the new owner waits in VaultCacheWaitSole for it, and
    // each would wait for the other.
    page->Release();
  }
}

// The entry is taken in the same critical section as the wait, so no other transaction gets in
// between. From then on new readers wait, and only those who hold the page already are left to
// wait for.
int LockPage(VaultTx& tx, uint32_t number, PageHold* page) {
  VaultTxManager& manager = tx.manager;
  {
    Lock lock(manager.mutex);
    if (int error = manager.WaitForPage(tx, number, PageAccess::kChange, lock)) return error;
    manager.Take(tx, number, PageType::kNone, PageState::kNone);
  }
  // Without the page the entry must go again, from the table and from the transaction's list, and
  // those who queued for it in the meantime are woken.
  if (int error = VaultTxGetPage(tx, number, page)) {
    Lock lock(manager.mutex);
    manager.locks.erase(number);
    std::erase(tx.pages, number);
    lock.unlock();
    manager.changed.notify_all();
    return error;
  }
  // The mutex has to be free here, because a reader in ReadPage needs it to find out that the page
  // has a new owner and to let go.
  VaultCacheWaitSole(*page);
  Lock lock(manager.mutex);
  // The type was unknown when the entry was taken. MakeCopy hands it on to the entry of the copy.
  manager.LockOf(tx, number)->type = (*page)->TypeByte();
  return 0;
}

// Swaps the hold on a locked page for one on a copy of it: page 7 comes back as page 20 with home
// 7. A page that already has a state is left alone, so calling this twice makes one copy. The page
// must have been acquired for change, or the result is kPageNotLocked.
int MakeCopy(VaultTx& tx, PageHold* page, PageWish wish) {
  VaultTxManager& manager = tx.manager;
  if (int error = CheckWritable(manager)) return error;
  const uint32_t home = page->home();
  bool adopts = false;  // somebody's commit will read that in the newest copy
  {
    Lock lock(manager.mutex);
    const VaultPageLock* own = manager.LockOf(tx, home);
    if (own == nullptr) return VaultError::kPageNotLocked;
    if (own->state != PageState::kNone) return 0;
    adopts =
        manager.Unapplied(home) != nullptr && (*page)->Get<uint16_t>(PageOffset::kPosition) == kAdoptsPages;
  }
  uint32_t number = manager.TakeSpare(home);
  if (number == 0)
    if (int error = Allocate(manager, wish, &number)) return error;
  PageHold copy;
  if (int error = VaultCacheNewPage(manager.cache, number, &copy)) return GiveBack(manager, number, error);
  CopyMeant(**page, *copy, manager.container.page_size());
  // An owner that was only noted in the adopted list moves into the header of the copy, so the
  // note can be dropped below. The other way round the new owner would be lost.
  copy->SetOwner(VaultTxPageOwner(tx, *page));
  // The position came along with the other bytes. It is cleared unless an unapplied commit still
  // relies on its mark, so that an old value is not taken for one of this transaction.
  copy->Set(PageOffset::kPosition, adopts ? kAdoptsPages : uint16_t{0});
  tx.adopted.erase(home);
  copy.SetHome(home);
  {
    Lock lock(manager.mutex);
    VaultPageLock& copied = *manager.LockOf(tx, home);
    copied.state = PageState::kCopied;
    copied.link = number;
    manager.Take(tx, number, copied.type, PageState::kCopy).link = home;
  }
  Stamp(tx, copy, PageState::kCopy);
  *page = std::move(copy);
  return 0;
}

// The caller holds the lock.
int Begin(VaultTxManager& manager, TxOwner* tx) {
  VaultTx& begun = manager.Make();
  manager.running.insert(&begun);
  tx->reset(&begun);
  return 0;
}

}  // namespace

int VaultTxBegin(VaultTxManager& manager, TxOwner* tx, bool internal) {
  if (!internal) manager.TellActivity();
  {
    Lock lock(manager.mutex);
    ++manager.waits_to_begin;
    // A failure ends the wait as well, or a caller would be stuck in a pause that may not end.
    // Hence the second look at it before the transaction is made.
    manager.changed.wait(lock, [&] { return !manager.is_paused || manager.container.failure() != 0; });
    --manager.waits_to_begin;
    if (manager.container.failure() == 0) return Begin(manager, tx);
  }
  return manager.container.failure();
}

int VaultTxBeginInPause(VaultTxManager& manager, TxOwner* tx) {
  if (int error = manager.container.failure()) return error;
  Lock lock(manager.mutex);
  return Begin(manager, tx);
}

int VaultTxGetPage(VaultTx& tx, uint32_t number, PageHold* page) {
  SeenPage seen;
  if (int error = ReadSeenPage(tx, number, &seen, page)) return error;
  if (seen.home != seen.number) page->SetHome(seen.home);  // a copy that left the cache has forgotten it
  // A move of the transaction's own is already resolved by its lock entry. Here the page's header,
  // as VaultTxMovePage stamps it, sends the reader on to the new place.
  if ((*page)->State() != PageState::kMovedFrom) return 0;
  return VaultCacheGetPage(tx.manager.cache, (*page)->Link(), page);
}

// Counts how many pages from the start stand for themselves, and reads just those. With four parts
// from page 100 and a copy in place of 102, it asks the cache for 100 and 101. An error in the
// lookup also just ends the run, and the caller sees only a smaller count.
size_t VaultTxReadPast(VaultTx& tx, uint32_t number, uint32_t first,
                       std::span<const std::span<uint8_t>> parts) {
  size_t count = 0;
  for (SeenPage seen; count < parts.size(); ++count) {
    const uint32_t page = number + static_cast<uint32_t>(count);
    if (FindSeenPage(tx, page, &seen) != 0 || seen != SeenPage{page, page}) break;
  }
  return VaultCacheReadPast(tx.manager.cache, number, first, parts.first(count));
}

bool VaultTxGuess(VaultTx& tx, uint32_t teller, const PageRun& pages) {
  return VaultCacheGuess(tx.manager.cache, teller, pages);
}

void VaultTxJudgeGuess(VaultTx& tx, bool was_right) {
  VaultCacheJudgeGuess(tx.manager.cache, was_right);
}

int VaultTxAcquirePage(VaultTx& tx, uint32_t number, PageAccess access, PageHold* page) {
  VaultTxManager& manager = tx.manager;
  Lock lock(manager.mutex);
  VaultPageLock* own = manager.LockOf(tx, number);
  const bool is_writable = own != nullptr && own->state != PageState::kNone;
  // Each further request for change is counted, and VaultTxReleasePage unlocks an unchanged page
  // only when the count is used up. Reading a page that is already locked adds nothing.
  if (own != nullptr && access == PageAccess::kChange) ++own->count;
  lock.unlock();
  if (own == nullptr)
    return access == PageAccess::kRead ? ReadPage(tx, number, page) : LockPage(tx, number, page);
  if (int error = VaultTxGetPage(tx, number, page)) return error;
  // It may have been written since, and the caller is about to change it again.
  return is_writable && access == PageAccess::kChange ? VaultCacheMarkDirty(*page) : 0;
}

int VaultTxNewPage(VaultTx& tx, uint8_t type, PageHold* page, uint32_t number) {
  VaultTxManager& manager = tx.manager;
  if (int error = CheckWritable(manager)) return error;
  // Only a number that was taken here is given back on an error; one that the caller brought stays
  // the caller's.
  const bool is_allocated_here = number == 0;
  if (is_allocated_here)
    if (int error = Allocate(manager, WishFor(type), &number)) return error;
  if (int error = VaultCacheNewPage(manager.cache, number, page))
    return is_allocated_here ? GiveBack(manager, number, error) : error;
  (*page)->SetTypeByte(type);
  {
    Lock lock(manager.mutex);
    manager.Take(tx, number, type, PageState::kNew);
  }
  Stamp(tx, *page, PageState::kNew);
  return 0;
}

int VaultTxMakeWritable(VaultTx& tx, PageHold* page) {
  return MakeCopy(tx, page, PageWish::kCopy);
}

int VaultTxChangePage(VaultTx& tx, uint32_t number, PageHold* page) {
  if (int error = VaultTxAcquirePage(tx, number, PageAccess::kChange, page)) return error;
  return VaultTxMakeWritable(tx, page);
}

// Afterwards the hold is on the page in which the freeing may be noted: the copy if a commit still
// needs the home page as it is, else the home page itself. VaultTxFreePage calls this too, and a
// second call finds the page changed and makes no further copy.
int VaultTxPrepareToFree(VaultTx& tx, PageHold* page) {
  VaultTxManager& manager = tx.manager;
  if (int error = CheckWritable(manager)) return error;
  const uint32_t home = page->home();
  Lock lock(manager.mutex);
  const VaultPageLock* own = manager.LockOf(tx, home);
  if (own == nullptr) return VaultError::kPageNotLocked;
  const bool is_changed = own->state != PageState::kNone;
  const bool is_needed = manager.Unfinished(home) != nullptr;
  lock.unlock();
  // A slot may still need the page as it is; then a copy says that it is free. Where there is no room for one, all commits
  // are over, unless one of them finds none itself. The reserve is for copies that can't be done without.
  const int error = is_needed && !is_changed ? MakeCopy(tx, page, PageWish::kSmall) : 0;
  const bool is_full = error == VaultError::kVaultFull || error == platform::SystemError::kDiskFull;
  lock.lock();
  // Asked again because the search for room lets go of the mutex, and commits may have finished
  // during it.
  const bool is_over = manager.Unfinished(home) == nullptr;
  lock.unlock();
  // In the second case the page was read from the copy of a commit that is over by now. That copy
  // no longer counts, so the hold goes back to the home page.
  if ((is_full && is_over) || (!is_needed && !is_changed && page->number() != home))
    return VaultCacheGetPage(manager.cache, home, page);
  return error;
}

int VaultTxFreePage(VaultTx& tx, PageHold page) {
  VaultTxManager& manager = tx.manager;
  const uint32_t home = page.home();
  if (int error = VaultTxPrepareToFree(tx, &page)) return error;
  tx.adopted.erase(home);
  uint8_t state = PageState::kNone;
  {
    Lock lock(manager.mutex);
    VaultPageLock& own = *manager.LockOf(tx, home);
    // This has to come before the flag is set on the home entry, whose state would no longer equal
    // kCopied.
    if (own.state == PageState::kCopied) manager.LockOf(tx, own.link)->state |= PageState::kReleased;
    state = own.state |= PageState::kReleased;
  }
  // The home entry says kCopiedReleased, but the page held is the copy, and its header must speak
  // for the copy. For 7 with its copy in 20, entry 7 keeps kCopiedReleased and page 20 is stamped
  // kCopyReleased.
  if (state == PageState::kCopiedReleased) state = PageState::kCopyReleased;
  Stamp(tx, page, state);
  return VaultCacheMarkRangeDirty(page, 0, kPageHeaderSize);
}

int VaultTxDiscardNewPage(VaultTx& tx, PageHold page) {
  const uint32_t number = page.number();
  VaultTxManager& manager = tx.manager;
  {
    Lock lock(manager.mutex);
    const VaultPageLock* own = manager.LockOf(tx, number);
    if (own == nullptr || own->state != PageState::kNew) {
      // VaultTxFreePage takes the mutex itself.
      lock.unlock();
      return VaultTxFreePage(tx, std::move(page));
    }
    manager.locks.erase(number);
    std::erase(tx.pages, number);
  }
  // The hold goes before the number does, since whoever gets the number next may make a page of it
  // at once.
  page.Release();
  return manager.FreePages({number});
}

int VaultTxMovePage(VaultTx& tx, uint32_t number, uint32_t position, uint32_t* new_number) {
  VaultTxManager& manager = tx.manager;
  if (int error = CheckWritable(manager)) return error;
  PageHold old_page;
  if (int error = VaultTxAcquirePage(tx, number, PageAccess::kChange, &old_page)) return error;
  uint32_t place = 0;
  if (int error = Allocate(manager, WishFor(old_page->Type()), &place)) return error;
  PageHold new_page;
  if (int error = VaultCacheNewPage(manager.cache, place, &new_page)) return GiveBack(manager, place, error);
  std::memcpy(new_page->bytes(), old_page->bytes(), manager.container.page_size());
  // Stored one higher, so that position 0 becomes 1 and differs from the 0 that MakeCopy writes
  // for none. The field has 16 bits, which position + 1 must fit into.
  new_page->Set(PageOffset::kPosition, static_cast<uint16_t>(position + 1));
  {
    Lock lock(manager.mutex);
    // Both entries get a link to the other page. The one in the old entry redirects this
    // transaction, the one in the old page's header redirects whoever reads that page.
    VaultPageLock& left = *manager.LockOf(tx, number);
    left.state = PageState::kMovedFrom;
    left.link = place;
    manager.Take(tx, place, left.type, PageState::kMovedTo).link = number;
  }
  Stamp(tx, new_page, PageState::kMovedTo);
  Stamp(tx, old_page, PageState::kMovedFrom);
  old_page->SetLink(place);
  tx.moves_pages = true;
  *new_number = place;
  return VaultCacheMarkRangeDirty(old_page, 0, kPageHeaderSize);
}

// Gives all pages or none: on an error those found so far go back and the list is emptied. The
// numbers get no lock entries, so the caller has to keep track of them.
int VaultTxAllocatePages(VaultTx& tx, uint32_t count, std::vector<uint32_t>* numbers) {
  VaultTxManager& manager = tx.manager;
  if (int error = CheckWritable(manager)) return error;
  numbers->clear();
  numbers->reserve(count);
  const int error = manager.FindRoom([&] {
    // Pages from an earlier attempt stay in the list, so a repeated one asks only for the rest: 4
    // if 6 of 10 are there.
    return VaultBitmapAllocateMany(manager.bitmap, count - static_cast<uint32_t>(numbers->size()),
                                   [numbers](uint32_t number) { return numbers->push_back(number), 0; });
  });
  if (error == 0) return 0;
  const int failed = VaultTxGiveBackPages(tx, *numbers);
  numbers->clear();
  return failed != 0 ? failed : error;
}

int VaultTxGiveBackPages(VaultTx& tx, const std::vector<uint32_t>& numbers) {
  const int error = tx.manager.FreePages(numbers);
  return error != 0 ? tx.manager.Fail(error) : 0;
}

int VaultTxFillPage(VaultTx& tx, uint32_t number, PageHold* page) {
  return VaultCacheNewPage(tx.manager.cache, number, page);
}

int VaultTxWritePage(VaultTx& tx, uint32_t number) {
  return VaultCacheFlushPages(tx.manager.cache, {number});
}

// A changed page answers true under both its numbers, since home and copy each have an entry. One
// that is merely locked answers false.
bool VaultTxHasChanged(const VaultTx& tx, uint32_t number) {
  Lock lock(tx.manager.mutex);
  const VaultPageLock* own = tx.manager.LockOf(tx, number);
  return own != nullptr && own->state != PageState::kNone;
}

TxMark VaultTxSetMark(const VaultTx& tx) {
  return {tx.taken, tx.commit_hooks.size(), tx.rollback_hooks.size()};
}

int VaultTxSetPageOwner(VaultTx& tx, uint32_t number, uint32_t owner) {
  PageHold page;
  if (int error = VaultTxAcquirePage(tx, number, PageAccess::kChange, &page)) return error;
  if (VaultTxPageOwner(tx, page) == owner) {
    // Undoes the request above, so that a page with nothing to change is not kept from others.
    VaultTxReleasePage(tx, std::move(page));
    return 0;
  }
  if (int error = VaultTxMakeWritable(tx, &page)) return error;
  page->SetOwner(owner);
  return 0;
}

int VaultTxAdoptPages(VaultTx& tx, uint32_t owner, std::span<const uint32_t> pages) {
  if (int error = CheckWritable(tx.manager)) return error;
  bool has_adopted = false;
  for (uint32_t number : pages) {
    PageHold page;
    if (int error = VaultTxAcquirePage(tx, number, PageAccess::kChange, &page)) return error;
    // There are three cases. A page with the right owner is given up again; one that is already
    // writable gets the owner in its header, having been marked dirty when it was acquired; any
    // other stays locked, and its new owner is only noted until the commit is applied.
    if (VaultTxPageOwner(tx, page) == owner)
      VaultTxReleasePage(tx, std::move(page));
    else if (VaultTxHasChanged(tx, page.number()))
      page->SetOwner(owner);
    else
      has_adopted = (tx.adopted[number] = owner) != 0;
  }
  // Without a noted page the owner needs no mark, and is not copied for it.
  if (!has_adopted) return 0;
  PageHold page;  // tells a replay
  if (int error = VaultTxChangePage(tx, owner, &page)) return error;
  page->Set(PageOffset::kPosition, kAdoptsPages);
  return 0;
}

uint32_t VaultTxPageOwner(const VaultTx& tx, const PageHold& page) {
  // Looked up by home, so a hold on a copy finds the note too.
  const auto adopted = tx.adopted.find(page.home());
  return adopted != tx.adopted.end() ? adopted->second : page->Owner();
}

// Brings the lock entry in line with the type in the header. For a copy in 20 of page 7 that is
// entry 20; entry 7 keeps the type it was locked with.
int VaultTxUpdatePage(VaultTx& tx, const PageHold& page) {
  {
    Lock lock(tx.manager.mutex);
    VaultPageLock* own = tx.manager.LockOf(tx, page.number());
    if (own == nullptr || own->state == PageState::kNone) return VaultError::kPageNotLocked;
    own->type = page->TypeByte();
  }
  return VaultCacheMarkDirty(page);
}

void VaultTxReleasePage(VaultTx& tx, PageHold page) {
  VaultTxManager& manager = tx.manager;
  // Read first, because the hold is given up before the entry is looked up.
  const uint32_t number = page.home();
  page.Release();
  {
    Lock lock(manager.mutex);
    VaultPageLock* own = manager.LockOf(tx, number);
    // A page with a state stays locked until the transaction ends. Otherwise each call takes one
    // off the count, so a page acquired twice for change needs two releases.
    if (own == nullptr || own->state != PageState::kNone || --own->count > 0) return;
    manager.locks.erase(number);
    std::erase(tx.pages, number);
  }
  manager.changed.notify_all();
}

uint32_t VaultTxPageSize(const VaultTx& tx) {
  return tx.manager.container.page_size();
}

uint32_t VaultTxPageCount(const VaultTx& tx) {
  return tx.manager.container.page_count();
}

int VaultTxReportDamage(VaultTx& tx, uint8_t module, uint16_t location, uint32_t page) {
  return tx.manager.container.ReportDamage(module, location, page);
}

// The hooks are kept even if the result is kReadOnly, so what the caller has prepared is still
// undone by the rollback hook.
int VaultTxAddHook(VaultTx& tx, std::function<int()> on_commit, std::function<void()> on_rollback) {
  if (on_commit) tx.commit_hooks.push_back(std::move(on_commit));
  if (on_rollback) tx.rollback_hooks.push_back(std::move(on_rollback));
  return tx.manager.container.read_only() ? VaultError::kReadOnly : 0;
}

}  // namespace tarn::vault
