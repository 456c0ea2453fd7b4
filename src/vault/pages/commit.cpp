// How transactions end.

#include <unordered_set>

#include "vault/base/without_throwing.h"
#include "vault/errors.h"
#include "vault/pages/tx_state.h"

namespace tarn::vault {

namespace {

using Lock = VaultTxManager::Lock;

// A hole costs the next flush as much as a whole commit, and many no more than one.
constexpr size_t kTrimmedAtOnce = 32;

CommitWork MakeWork(VaultTxManager& manager) {
  CommitWork work{manager.cache, manager.bitmap};
  work.is_held = [&manager](uint32_t number) {
    uint8_t state = PageState::kNone;
    return VaultIsPageLocked(manager, number, &state) && state != PageState::kNone;
  };
  return work;
}

using Handler = int (VaultPageTypeDescriptor::*)(CommitWork&, const PageHold&);
using HandlerMask = uint32_t VaultPageTypeDescriptor::Masks::*;

int RunHandlers(VaultTxManager& manager, CommitWork& work, const std::vector<JournaledPage>& pages,
                HandlerMask mask, Handler handler) {
  for (const JournaledPage& journaled : pages) {
    VaultPageTypeDescriptor* type = manager.settings.types[journaled.type & PageType::kMask];
    if (type == nullptr || (type->masks().*mask >> journaled.state & 1) == 0) continue;
    PageHold page;
    if (int error = VaultCacheGetPage(manager.cache, journaled.number, &page)) return error;
    if (journaled.state == PageState::kCopy) page.SetHome(journaled.link);
    if (int error = (type->*handler)(work, page)) return error;
  }
  return 0;
}

// Links the pages into a chain. Working copies name their homes, whose own bytes have to stay as they are: a slot may
// still need them.
int LinkJournal(VaultTx& tx, std::vector<uint32_t>* linked) {
  auto link = [&](uint32_t number, uint32_t next, uint32_t home) {
    PageHold page;
    if (int error = VaultCacheGetPage(tx.manager.cache, number, &page)) return error;
    page->SetLink(next);
    page->Set(PageOffset::kHome, home);
    linked->push_back(tx.chain_head = number);
    return VaultCacheMarkRangeDirty(page, 0, kPageHeaderSize);
  };
  tx.chain_head = 0;
  for (const JournaledPage& page : tx.journal) {
    const bool is_copy = page.state == PageState::kCopy || page.state == PageState::kCopyReleased;
    const bool is_linked_by_other = page.state == PageState::kCopied ||
                                    page.state == PageState::kCopiedReleased ||
                                    page.state == PageState::kMovedTo;
    if (is_linked_by_other) continue;
    if (page.state == PageState::kMovedFrom)
      if (int error = link(page.link, tx.chain_head, 0)) return error;
    if (int error = link(page.number, tx.chain_head, is_copy ? page.link : 0)) return error;
  }
  return 0;
}

int ApplyCommit(VaultTx& tx) {
  VaultTxManager& manager = tx.manager;
  for (const auto& hook : tx.commit_hooks)
    if (int error = hook()) return error;
  CommitWork work{manager.cache, manager.bitmap};
  std::unordered_set<uint32_t> own;
  for (const JournaledPage& page : tx.journal) own.insert(page.number);
  work.is_held = [&own](uint32_t number) { return own.contains(number); };
  if (int error = ApplyJournal(work, manager.settings.types, tx.journal, manager.settings.page_moved))
    return error;
  for (const auto& [number, owner] : tx.adopted)
    if (int error = NameOwner(work, number, owner)) return error;
  tx.free_at_end.insert(tx.free_at_end.end(), work.free_at_end.begin(), work.free_at_end.end());
  tx.gives_back = static_cast<uint32_t>(tx.free_at_end.size());
  for (const JournaledPage& page : tx.journal) tx.gives_back += IsFreedByCommit(page.state);
  if (!manager.settings.journaling) return 0;  // pages reach the disk when they leave the cache
  if (int error = VaultCacheFlushPages(manager.cache, std::move(work.changed_pages))) return error;
  return VaultBitmapWritePages(manager.bitmap, {work.bitmap_pages.begin(), work.bitmap_pages.end()});
}

// From here on others can have the pages. The slot stays until somebody's barriers make it unnecessary.
int LeaveApplied(VaultTx* tx) {
  VaultTxManager& manager = tx->manager;
  const bool ends_now = tx->moves_pages;  // changed pages that it has not locked
  bool is_idle = false;
  {
    Lock lock(manager.mutex);
    for (const JournaledPage& page : tx->journal) {
      const bool is_new = page.state == PageState::kNew || page.state == PageState::kMovedTo;
      if (is_new && IsTrimmedType(page.type & PageType::kMask) && manager.container.Trims() &&
          manager.container.MayHaveRoom(page.number, kSmallRoom))
        manager.to_trim.push_back(page.number);
      if (page.state != PageState::kNew && page.state != PageState::kCopied) continue;
      CommittedPage& committed = manager.committed[page.number];
      if (tx->round == 0 || committed.commit == tx) committed = {tx, page.number};
    }
    tx->stage = VaultTx::Stage::kApplied;
    tx->applied_barrier = manager.container.BarrierTicket();
    manager.ReleaseLocks(*tx);
    manager.running.erase(tx);
    manager.applied.push_back(tx);
    --manager.being_registered;
    is_idle = manager.running.empty();
    if (tx->round != 0) {
      manager.applied_rounds = tx->round;
      manager.is_committing_round = false;
    }
  }
  manager.changed.notify_all();
  if (int error = ends_now ? VaultTxManagerFinishCommits(manager) : manager.EndCleared()) return error;
  manager.TrimPages(kTrimmedAtOnce);
  if (is_idle) manager.ConsiderCompaction();
  return 0;
}

int EndUnjournaled(VaultTx* tx) {
  std::vector<uint32_t> freed = tx->free_at_end;
  for (const JournaledPage& page : tx->journal)
    if (IsFreedByCommit(page.state)) freed.push_back(page.number);
  int error = tx->manager.FreePages(*tx, freed);
  tx->manager.End(tx);
  return error;
}

// Readers must not take a page that stays for one that a transaction has changed.
int ForgetState(VaultTxManager& manager, const JournaledPage& journaled) {
  PageHold page;
  if (int error = VaultCacheGetPage(manager.cache, journaled.number, &page)) return error;
  page->SetState(PageState::kNone);
  return VaultCacheMarkRangeDirty(page, 0, kPageHeaderSize);
}

int Undo(VaultTx& tx, const TxMark& mark) {
  VaultTxManager& manager = tx.manager;
  for (size_t i = mark.rollback_hooks; i < tx.rollback_hooks.size(); ++i) tx.rollback_hooks[i]();
  tx.rollback_hooks.resize(mark.rollback_hooks);
  tx.commit_hooks.resize(mark.commit_hooks);
  if (int error = manager.container.failure()) return error;
  std::vector<JournaledPage> pages = JournaledPages(tx, mark.taken);
  CommitWork work = MakeWork(manager);
  int error = RunHandlers(manager, work, pages, &VaultPageTypeDescriptor::Masks::rollback,
                          &VaultPageTypeDescriptor::Rollback);
  std::vector<uint32_t> freed = std::move(work.free_at_end);
  for (const JournaledPage& page : pages) {
    if (IsFreedByRollback(page.state))
      freed.push_back(page.number);
    else if (page.state == PageState::kReleased || page.state == PageState::kMovedFrom)
      if (int failed = ForgetState(manager, page); failed != 0 && page.state == PageState::kMovedFrom)
        error = failed;  // would send readers to a page that is gone
  }
  if (error != 0) return manager.Fail(error);
  tx.adopted.clear();  // before the mark no other page had such an owner
  return manager.FreePages(tx, freed, mark.taken);
}

void RollBack(VaultTx* tx, bool is_half_done) {
  VaultTxManager& manager = tx->manager;
  int error = is_half_done ? int{VaultError::kOutOfMemory} : 0;
  if (error == 0) error = WithoutThrowing([tx] { return Undo(*tx, {}); });
  if (error == 0) return manager.End(tx);
  (void)manager.Fail(error);
  manager.Abandon(tx);
}

}  // namespace

std::vector<JournaledPage> JournaledPages(VaultTx& tx, uint32_t taken) {
  Lock lock(tx.manager.mutex);
  std::vector<JournaledPage> pages;
  for (uint32_t number : tx.pages) {
    const VaultPageLock& page = tx.manager.locks.at(number);
    if (page.state != PageState::kNone && page.taken >= taken)
      pages.push_back({number, page.state, page.type, page.link});
  }
  return pages;
}

void RollBackTx::operator()(VaultTx* tx) const {
  RollBack(tx, static_cast<bool>(tx->is_thrown));
}

int VaultTxReturnTo(VaultTx& tx, const TxMark& mark) {
  return Undo(tx, mark);
}

int VaultTxCommit(TxOwner tx) {
  return VaultTxTryCommit(&tx);
}

int VaultTxTryCommit(TxOwner* owner) {
  VaultTxManager& manager = (*owner)->manager;
  if (int error = manager.container.failure()) {
    owner->reset();
    return error;
  }
  (*owner)->journal = JournaledPages(**owner);
  if ((*owner)->journal.empty()) {
    manager.End(owner->release());
    return 0;
  }
  if (int error = ReserveRoom(**owner)) return error;
  if (int error = WriteJournal(**owner)) return error;
  return CommitWritten(owner->release());
}

int ReserveRoom(VaultTx& tx) {
  VaultTxManager& manager = tx.manager;
  VaultContainer& container = manager.container;
  if (container.page_size() < kLargePage) return 0;
  const auto reserve = [&](const JournaledPage& page) {
    const bool is_copied = (page.state & PageState::kCopied) != 0;
    const uint32_t place = is_copied ? page.link : page.number;
    if (!container.LacksRoom(page.number) && !container.LacksRoom(place)) return 0;
    PageHold hold;
    if (int error = VaultCacheGetPage(manager.cache, place, &hold)) return error;
    const uint32_t pieces = VaultCacheUsedPieces(hold);
    if (int error = container.ReservePieces(place, pieces)) return error;
    if (page.state != PageState::kCopied || !container.LacksRoom(page.number, pieces)) return 0;
    if (int error = VaultCacheGetPage(manager.cache, page.number, &hold)) return error;
    container.NoteRoom(page.number, VaultCacheUsedPieces(hold));
    return container.ReservePieces(page.number, pieces);
  };
  const std::vector<JournaledPage> journal = JournaledPages(tx);
  int freed = 0;
  for (const JournaledPage& page : journal)
    freed += page.state == PageState::kNew ? -1 : (page.state & PageState::kReleased) != 0;
  for (const JournaledPage& page : journal)
    if ((page.state & (PageState::kNew | PageState::kCopied)) != 0)
      if (int error = manager.FindRoom([&] { return reserve(page); }, freed > 0)) return error;
  return 0;
}

int WriteJournal(VaultTx& tx) {
  VaultTxManager& manager = tx.manager;
  CommitWork work = MakeWork(manager);
  if (int error = RunHandlers(manager, work, tx.journal, &VaultPageTypeDescriptor::Masks::pre_commit,
                              &VaultPageTypeDescriptor::PreCommit))
    return error;
  if (!manager.settings.journaling) return 0;
  tx.new_data = std::move(work.new_data);
  tx.linked.clear();
  if (int error = LinkJournal(tx, &tx.linked)) return error;
  return VaultCacheFlushPages(manager.cache, tx.linked);
}

int CommitWritten(VaultTx* tx) {
  VaultTxManager& manager = tx->manager;
  int error = manager.settings.journaling ? manager.RegisterCommit(*tx) : 0;
  if (error == 0) error = ApplyCommit(*tx);
  if (error != 0) {
    manager.Abandon(tx);
    return manager.Fail(error);
  }
  return manager.settings.journaling ? LeaveApplied(tx) : EndUnjournaled(tx);
}

void VaultTxRollback(TxOwner tx) {
  if (tx != nullptr) RollBack(tx.release(), false);
}

int VaultTxEnd(TxOwner tx, int result) {
  return result == 0 ? VaultTxCommit(std::move(tx)) : result;
}

int VaultRunInTransaction(VaultTxManager& manager, const std::function<int(VaultTx&)>& work) {
  TxOwner tx;
  if (int error = VaultTxBegin(manager, &tx)) return error;
  int error = work(*tx);
  return VaultTxEnd(std::move(tx), error);
}

}  // namespace tarn::vault
