// How a commit is made to count, and how the header forgets it when it is in place: by a slot, or by a seal.

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "vault/pages/sealed_pages.h"
#include "vault/pages/tx_state.h"

namespace tarn::vault {

bool VaultTxManager::CanClear(const VaultTx& commit) {
  return commit.stage == VaultTx::Stage::kApplied && commit.cleared_barrier == 0 &&
         container.IsCovered(commit.applied_barrier, BarrierPoint::kApplied);
}

// A small commit that is alone on its way needs one barrier. What is in place already when it comes must not change again
// while it does: neither a page that is the home of a copy, too, nor one that gets another owner.
bool VaultTxManager::MaySeal(const VaultTx& tx) {
  {
    Lock lock(mutex);
    const bool is_alone = ++being_registered == 1;
    const bool was_alone = std::exchange(last_was_alone, is_alone);
    // Where several threads commit, slots share more barriers than seals save.
    if (!is_alone || (!was_alone && !AreSlotsFree())) return false;
  }
  const bool is_small = tx.linked.size() + tx.new_data.size() <= kMostSealedPages;
  if (!HasSeals(container.page_size()) || !is_small || tx.moves_pages) return false;
  std::unordered_set<uint32_t> written(tx.linked.begin(), tx.linked.end());
  written.insert(tx.new_data.begin(), tx.new_data.end());
  const auto changes_again = [&written](const JournaledPage& page) {
    return (page.state & PageState::kCopied) != 0 && written.contains(page.number);
  };
  const auto gets_owner = [&written](const auto& page) { return written.contains(page.first); };
  return std::none_of(tx.journal.begin(), tx.journal.end(), changes_again) &&
         std::none_of(tx.adopted.begin(), tx.adopted.end(), gets_owner);
}

// False when a page can't be had any more: then a slot does. Reading much data again costs more than another barrier.
bool VaultTxManager::MakeSeal(const VaultTx& tx, Seal* seal) {
  const uint32_t page_size = container.page_size();
  PageHold page;
  for (uint32_t number : tx.linked) {
    if (VaultCacheGetPage(cache, number, &page) != 0) return false;
    seal->pages.push_back({number, JournaledChecksum(settings.types, *page, page_size)});
  }
  seal->journaled = static_cast<uint32_t>(seal->pages.size());
  for (uint32_t number : tx.new_data) {
    if (!VaultCacheHolds(cache, number)) return false;
    if (VaultCacheGetPage(cache, number, &page) != 0) return false;
    seal->pages.push_back({number, DataChecksum(*page, page_size)});
  }
  return true;
}

// The commits in slots are all applied, and have to be safe first: a slot that is still there would be replayed after a
// crash, but not the commits that came between.
int VaultTxManager::ClearSlots(Lock& lock) {
  if (AreSlotsFree()) return 0;
  lock.unlock();
  const int error = container.Barrier(BarrierPoint::kApplied);
  lock.lock();
  uint64_t ticket = 0;
  return error != 0 ? error : WriteSlots(nullptr, &ticket, lock);
}

int VaultTxManager::WriteSeal(VaultTx& tx, Seal* seal) {
  Lock lock(mutex);
  if (int error = ClearSlots(lock)) return error;
  seal->number = last_seal + 1;
  uint64_t ticket = 0;
  if (int error = container.WriteSeal(*seal, &ticket)) return error;
  last_seal = seal->number;
  if (sealed != nullptr) {
    sealed->cleared_barrier = ticket;  // by then all that it did is safe
    older_seal_barrier = sealed->applied_barrier;
  }
  sealed = &tx;
  lock.unlock();
  return container.WaitForBarrier(ticket, BarrierPoint::kSlot);
}

int VaultTxManager::RegisterCommit(VaultTx& tx) {
  Seal seal;
  if (MaySeal(tx) && MakeSeal(tx, &seal)) return WriteSeal(tx, &seal);
  int error = container.BarrierBeforeWrite(BarrierPoint::kJournal);
  Lock lock(mutex);
  uint64_t ticket = 0;
  const bool has_slot = HasSlot();
  if (error == 0 && has_slot) error = WriteSlots(&tx, &ticket, lock);
  container.EndWriteAfterBarrier();
  if (error == 0 && !has_slot) error = WaitForSlot(lock);
  if (error == 0 && !has_slot) error = WriteSlots(&tx, &ticket, lock);
  lock.unlock();
  return error != 0 ? error : container.WaitForBarrier(ticket, BarrierPoint::kSlot);
}

bool VaultTxManager::AreSlotsFree() const {
  return std::all_of(slots.begin(), slots.end(), [](const VaultTx* commit) { return commit == nullptr; });
}

bool VaultTxManager::HasSlot() {
  return std::any_of(slots.begin(), slots.end(),
                     [this](const VaultTx* commit) { return commit == nullptr || CanClear(*commit); });
}

int VaultTxManager::WaitForSlot(Lock& lock) {
  while (!HasSlot()) {
    if (int error = container.failure()) return error;
    auto waiting = std::find_if(slots.begin(), slots.end(), [](const VaultTx* commit) {
      return commit->stage == VaultTx::Stage::kApplied;
    });
    if (waiting == slots.end()) {
      changed.wait(lock);
    } else if (int error = Advance(**waiting, lock)) {
      return error;
    }
  }
  return 0;
}

// One header write takes out the slots whose commits are safe without them and puts in the new one. A slot may
// change hands in it: the sector holds the old commit or the new one, and both can be replayed.
int VaultTxManager::WriteSlots(VaultTx* added, uint64_t* ticket, Lock& lock) {
  std::vector<VaultTx*> cleared;
  for (VaultTx*& slot : slots) {
    if (slot == nullptr || !CanClear(*slot)) continue;
    cleared.push_back(slot);
    slot = nullptr;
  }
  // Who comes now may have changed pages of the older seal's commit, too.
  uint64_t over = container.IsCovered(older_seal_barrier, BarrierPoint::kApplied) ? last_seal - 1 : 0;
  if (sealed == nullptr || CanClear(*sealed)) {
    over = last_seal;
    if (sealed != nullptr) cleared.push_back(std::exchange(sealed, nullptr));
  }
  if (added != nullptr) *std::find(slots.begin(), slots.end(), nullptr) = added;
  int error = container.WriteHeader(
      [this, over](HeaderPage& header) {
        header.Set(HeaderOffset::kSealsOver, std::max(over, header.Get<uint64_t>(HeaderOffset::kSealsOver)));
        header.SetNeeded(kSealedCommits, sealed != nullptr);
        for (uint32_t i = 0; i < kSlotCount; ++i)
          header.SetSlot(i, slots[i] != nullptr ? slots[i]->chain_head : 0);
      },
      ticket);
  for (VaultTx* commit : cleared) commit->cleared_barrier = *ticket;
  if (error == 0) return 0;
  lock.unlock();
  error = container.Fail(error);
  lock.lock();
  return error;
}

int VaultTxManager::Advance(const VaultTx& commit, Lock& lock) {
  if (int error = container.failure()) return error;
  if (commit.stage != VaultTx::Stage::kApplied) {
    changed.wait(lock);
    return container.failure();
  }
  if (CanClear(commit)) {
    uint64_t ticket = 0;
    return WriteSlots(nullptr, &ticket, lock);
  }
  const bool is_cleared = commit.cleared_barrier != 0;
  const uint64_t ticket = is_cleared ? commit.cleared_barrier : commit.applied_barrier;
  lock.unlock();
  int error =
      container.WaitForBarrier(ticket, is_cleared ? BarrierPoint::kSlotCleared : BarrierPoint::kApplied);
  if (error == 0 && is_cleared) error = EndCleared();
  lock.lock();
  return error;
}

}  // namespace tarn::vault
