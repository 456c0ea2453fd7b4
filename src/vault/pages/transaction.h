// Changes to a container that take effect together or not at all. A transaction writes into working copies and
// new pages; its commit puts them in place, its rollback throws them away. Any number run at once; one that
// needs a page of another waits for it.
//
//   TxOwner tx;
//   if (int error = VaultTxBegin(manager, &tx)) return error;
//   PageHold page;
//   int error = VaultTxAcquirePage(*tx, number, PageAccess::kChange, &page);
//   if (error == 0) error = VaultTxMakeWritable(*tx, &page);
//   if (error == 0) page->SetOwner(owner);
//   page.Release();
//   return VaultTxEnd(std::move(tx), error);
//
// One thread at a time uses a transaction. Whoever asks for a page holds no page that another transaction may
// want to change, or both wait for ever.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "vault/pages/tx_manager.h"

namespace tarn::vault {

class VaultTx;
struct RollBackTx {
  void operator()(VaultTx* tx) const;
};
// A transaction that is dropped is rolled back. If an exception drops it, it may be half done, and the container fails.
using TxOwner = std::unique_ptr<VaultTx, RollBackTx>;

// `internal` ones are the engine's own and disturb no compaction.
[[nodiscard]] int VaultTxBegin(VaultTxManager& manager, TxOwner* tx, bool internal = false);

// For who has paused the manager: all others wait.
[[nodiscard]] int VaultTxBeginInPause(VaultTxManager& manager, TxOwner* tx);

// When this returns 0 the changes survive a power cut, if the container journals. No page of the transaction is
// held any more.
[[nodiscard]] int VaultTxCommit(TxOwner tx);
// For one that outlives the call that began it: an exception that is on its way has nothing to do with it.
void VaultTxRollback(TxOwner tx);
// The same, but the transaction stays when its pages can't be written, and can be committed again.
[[nodiscard]] int VaultTxTryCommit(TxOwner* tx);

// For transactions that would wait for each other's pages all the time: they commit in rounds, all of a round with the
// same barriers. Whoever has joined is done: others see his changes and may go on from there, though only after
// VaultTxManagerAwaitRound do they survive a power cut. A lock of their owners' sees to it that only one of them at a
// time changes pages and joins.
void VaultTxBuildOnJoined(VaultTx& tx);  // before it asks for the first page
[[nodiscard]] int VaultTxJoin(TxOwner* tx, uint64_t* round);

// Commits if the result is 0, else rolls back and returns it.
[[nodiscard]] int VaultTxEnd(TxOwner tx, int result);

// Runs the work in a transaction of its own.
[[nodiscard]] int VaultRunInTransaction(VaultTxManager& manager, const std::function<int(VaultTx&)>& work);

enum class PageAccess { kRead, kChange };

// The page as the transaction sees it. Waits while another one changes it; two that wait for each other get
// kSharingViolation, the later one first. To be changed, the page still has to be made writable.
[[nodiscard]] int VaultTxAcquirePage(VaultTx& tx, uint32_t number, PageAccess access, PageHold* page);

// The same for a page that the caller knows nobody changes.
[[nodiscard]] int VaultTxGetPage(VaultTx& tx, uint32_t number, PageHold* page);

// Neighbouring data pages that nobody changes, past the cache (VaultCacheReadPast).
size_t VaultTxReadPast(VaultTx& tx, uint32_t number, uint32_t first,
                       std::span<const std::span<uint8_t>> parts);

// For pages that one will tell of, as in VaultCacheGuess.
bool VaultTxGuess(VaultTx& tx, uint32_t teller, const PageRun& pages);
void VaultTxJudgeGuess(VaultTx& tx, bool was_right);

// An empty page of this type. `number` 0 takes a free one, others must have been allocated by the caller.
[[nodiscard]] int VaultTxNewPage(VaultTx& tx, uint8_t type, PageHold* page, uint32_t number = 0);

// Exchanges a committed page for the transaction's working copy. A page that is writable already stays.
[[nodiscard]] int VaultTxMakeWritable(VaultTx& tx, PageHold* page);

// Both at once: the page, to be changed as the caller likes.
[[nodiscard]] int VaultTxChangePage(VaultTx& tx, uint32_t number, PageHold* page);

// The page is free once the transaction has committed.
[[nodiscard]] int VaultTxFreePage(VaultTx& tx, PageHold page);
// That can take room. Who frees several pages, and all or none, first does this with each: then it takes no more.
[[nodiscard]] int VaultTxPrepareToFree(VaultTx& tx, PageHold* page);

// Takes back the page that was made last.
[[nodiscard]] int VaultTxDiscardNewPage(VaultTx& tx, PageHold page);

// Takes a committed page to a free place. `position` is where its owner refers to it, by the owner's descriptor.
// The commit redirects that reference, and the owner fields of the pages that the moved one refers to; until then
// readers are sent on. Only while no other transaction runs and all commits are finished.
[[nodiscard]] int VaultTxMovePage(VaultTx& tx, uint32_t number, uint32_t position, uint32_t* new_number);

// Pages for contents that are written past the journal. They are free again after a crash unless a page's
// descriptor takes them into the container (page_types.h), and after a rollback if it gives them back.
[[nodiscard]] int VaultTxAllocatePages(VaultTx& tx, uint32_t count, std::vector<uint32_t>* numbers);
[[nodiscard]] int VaultTxGiveBackPages(VaultTx& tx, const std::vector<uint32_t>& numbers);
[[nodiscard]] int VaultTxFillPage(VaultTx& tx, uint32_t number, PageHold* page);  // with zeros, to be written
[[nodiscard]] int VaultTxWritePage(VaultTx& tx, uint32_t number);                 // at once

// Whether the transaction has made or changed the page.
bool VaultTxHasChanged(const VaultTx& tx, uint32_t number);

// What was done since a mark can be taken back alone, if it changed no page that was changed before.
struct TxMark {
  uint32_t taken = 0;
  size_t commit_hooks = 0;
  size_t rollback_hooks = 0;
};
TxMark VaultTxSetMark(const VaultTx& tx);
[[nodiscard]] int VaultTxReturnTo(VaultTx& tx, const TxMark& mark);

// Names the page that refers to this one.
[[nodiscard]] int VaultTxSetPageOwner(VaultTx& tx, uint32_t number, uint32_t owner);

// The same for many pages without a copy of each: only their headers change, when the commit is applied. The owner is
// a page that the transaction has made or changed, and refers to all of them.
[[nodiscard]] int VaultTxAdoptPages(VaultTx& tx, uint32_t owner, std::span<const uint32_t> pages);

// The owner of a page, as the transaction has left it.
uint32_t VaultTxPageOwner(const VaultTx& tx, const PageHold& page);

// After the type of a writable page was changed.
[[nodiscard]] int VaultTxUpdatePage(VaultTx& tx, const PageHold& page);

// Gives the page up early. One that was only looked at can then be changed by others.
void VaultTxReleasePage(VaultTx& tx, PageHold page);

uint32_t VaultTxPageSize(const VaultTx& tx);
uint32_t VaultTxPageCount(const VaultTx& tx);  // of the container: no walk over its pages is longer

// Notes in the container that the page is damaged. Returns kCorrupted, for the caller to pass on.
int VaultTxReportDamage(VaultTx& tx, uint8_t module, uint16_t location, uint32_t page);

// Runs one of the two when the transaction ends. A commit hook that fails makes the container fail, since the
// commit counts already.
[[nodiscard]] int VaultTxAddHook(VaultTx& tx, std::function<int()> on_commit,
                                 std::function<void()> on_rollback);

}  // namespace tarn::vault
