// The transactions of one open container: who has which page, who waits for whom, and which commits still need
// their slot in the header.
//
// A commit counts, and returns, after two barriers: one for the journaled pages, one for the slot that names
// them. A small one that is alone on its way has a seal instead of a slot (base/seal.h), and needs one barrier.
// Its pages can then be read and changed at once. What is left to do (the applied pages on the disk, the slot
// cleared, its working copies free again) waits for barriers that later commits need anyway, or for somebody who needs
// its slot or room. Until then a page that it has changed or made must not change on the disk: that a later commit goes on
// from there is written in its own copies alone, and the header that names them has no slot for the old one any more.
//
// Transactions that all need the same pages, as those of folders do, commit together (commit_rounds.cpp).
//
// Order of locks: the manager's, the bitmap's, the cache's. None is held while a barrier runs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "vault/base/reader_gate.h"
#include "vault/pages/apply.h"
#include "vault/pages/bitmap.h"
#include "vault/pages/container.h"
#include "vault/pages/page_cache.h"
#include "vault/pages/page_types.h"

namespace tarn::vault {

class VaultTxManager;
struct DeleteTxManager {
  void operator()(VaultTxManager* manager) const;
};
using TxManagerOwner = std::unique_ptr<VaultTxManager, DeleteTxManager>;

struct TxManagerSettings {
  bool journaling = true;  // off: commits happen in memory, and a crash may lose or tear them
  PageTypes types = {};
  PageMovedHook page_moved;
  uint32_t compaction_threshold = 0;
};

TxManagerOwner VaultTxManagerStart(VaultContainer& container, VaultBitmap& bitmap, VaultPageCache& cache,
                                   TxManagerSettings settings);

// Finishes every commit that counts. Nothing of it is then needed for a recovery.
[[nodiscard]] int VaultTxManagerFinishCommits(VaultTxManager& manager);

// Returns when a power cut does nothing any more to what joined the round (VaultTxJoin), or any until now. After an error
// it stays in memory, and whoever waits next for any round tries again.
constexpr uint64_t kAllRounds = UINT64_MAX;
[[nodiscard]] int VaultTxManagerAwaitRound(VaultTxManager& manager, uint64_t round = kAllRounds);
// The same for what has changed this page. Waits for nobody else.
[[nodiscard]] int VaultTxManagerAwaitPage(VaultTxManager& manager, uint32_t number);

// Gives the disk back what the pages that were made lately don't use. The manager does so by itself now and then.
void VaultTxManagerTrimPages(VaultTxManager& manager);

// Lets nobody begin a transaction until it is resumed; kSharingViolation when some are running. Who `yields` resumes as
// soon as somebody waits, so others who want a pause wait for its end.
[[nodiscard]] int VaultTxManagerPause(VaultTxManager& manager, bool yields = false);
void VaultTxManagerResume(VaultTxManager& manager);

// For reads of data that is in place and that nobody changes: they need no transaction. No page moves while this lives,
// but one may have moved before. False during a pause, and after a failure.
class StillPages {
 public:
  explicit StillPages(VaultTxManager& manager);
  explicit operator bool() const { return pass_ && container_.failure() == 0; }
  // As PageStore::TryReadContents.
  bool TryRead(uint32_t number, uint32_t first, std::span<const std::span<uint8_t>> parts) const {
    return container_.TryReadContents(number, first, parts);
  }

 private:
  VaultContainer& container_;
  const ReaderGate::Pass pass_;
};

// The container takes no more changes, as after a disk's failure: nothing that was safe is lost, and it has to be opened
// anew. For who has left something half done. Returns the first such error.
int VaultTxManagerFail(VaultTxManager& manager, int error);

// Transactions that were begun and neither committed nor rolled back.
uint32_t VaultTxManagerActive(VaultTxManager& manager);

// When the last running transaction ends and more than this percentage of the container's pages is free beyond
// the reserve, it is worth compacting: `wake` hears how many are free, or will be soon, unless `may_compact` says no.
// 0 = never. Some pages are free everywhere, so a small container has to have a little more.
void VaultTxManagerSetCompaction(VaultTxManager& manager, uint32_t threshold,
                                 std::function<bool()> may_compact = {});
void VaultTxManagerSetWakeEvent(VaultTxManager& manager, std::function<void(uint32_t free)> wake);

// Called whenever a user's transaction begins, for what has to make way.
void VaultTxManagerSetActivityEvent(VaultTxManager& manager, std::function<void()> begun);

// Whether a running transaction has the page, and what it has done to it.
bool VaultIsPageLocked(VaultTxManager& manager, uint32_t number, uint8_t* state = nullptr);

}  // namespace tarn::vault
