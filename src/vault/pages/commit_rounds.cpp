// Transactions that commit together. While one round is written and waits for its barriers, the next one gathers: its
// transactions may have changed pages that the other round has changed too. A round begins when the one before is applied.
// Its own first barrier makes that safe, so that one write of the header takes the old slot out and puts the new one in.

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "vault/pages/tx_state.h"

namespace tarn::vault {

namespace {

using Lock = VaultTxManager::Lock;

// Data and its index change when they are applied, so nobody may look at them before.
uint32_t PlaceOf(const JournaledPage& page) {
  if (IsOfKind(page.type, kAnyDataPage)) return 0;
  return page.state == PageState::kCopied ? page.link : page.number;
}

// Of a page that several transactions have changed only the newest copy counts.
void DropOldCopies(VaultTx& round) {
  auto is_home = [](const JournaledPage& page) {
    return page.state == PageState::kCopied || page.state == PageState::kCopiedReleased;
  };
  auto is_copy = [](const JournaledPage& page) {
    return page.state == PageState::kCopy || page.state == PageState::kCopyReleased;
  };
  std::unordered_map<uint32_t, uint32_t> newest;  // by home
  for (const JournaledPage& page : round.journal)
    if (is_home(page)) newest[page.number] = page.link;
  std::erase_if(round.journal, [&](const JournaledPage& page) {
    if (is_home(page)) return newest[page.number] != page.link;
    if (!is_copy(page) || newest[page.link] == page.number) return false;
    round.free_at_end.push_back(page.number);
    return true;
  });
}

// A page that the round has made and changed since: nobody needs it as it was, so it takes the place of its copy. Written
// once it can be sealed, too.
void MergeIntoNew(VaultTx& round) {
  std::unordered_map<uint32_t, JournaledPage*> made;
  for (JournaledPage& page : round.journal)
    if (page.state == PageState::kNew && !IsOfKind(page.type, kAnyDataPage)) made[page.number] = &page;
  std::unordered_set<uint32_t> merged;  // and their copies
  for (const JournaledPage& page : round.journal) {
    const auto found = made.find(page.number);
    if (page.state != PageState::kCopied || found == made.end()) continue;
    PageHold home, copy;
    VaultPageCache& cache = round.manager.cache;
    if (VaultCacheGetPage(cache, page.number, &home) != 0 ||
        VaultCacheGetPage(cache, page.link, &copy) != 0 || VaultCacheCopyPage(home, copy) != 0)
      continue;  // then it stays a copy
    found->second->type = page.type;
    round.free_at_end.push_back(page.link);
    merged.insert({page.number, page.link});
  }
  std::erase_if(round.journal, [&merged](const JournaledPage& page) {
    return (page.state == PageState::kCopied || page.state == PageState::kCopy) &&
           merged.contains(page.number);
  });
}

template <typename Container>
void Append(Container* all, const Container& more) {
  all->insert(all->end(), more.begin(), more.end());
}

void AddTo(VaultTx* round, const VaultTx& tx) {
  Append(&round->journal, tx.journal);
  Append(&round->commit_hooks, tx.commit_hooks);
  Append(&round->free_at_end, tx.free_at_end);
  round->adopted.insert(tx.adopted.begin(), tx.adopted.end());
}

}  // namespace

void VaultTxBuildOnJoined(VaultTx& tx) {
  tx.joins = tx.manager.settings.journaling;
}

int VaultTxJoin(TxOwner* owner, uint64_t* round) {
  VaultTxManager& manager = (*owner)->manager;
  *round = 0;
  if (!(*owner)->joins) return VaultTxTryCommit(owner);
  if (int error = manager.container.failure()) {
    owner->reset();
    return error;
  }
  (*owner)->journal = JournaledPages(**owner);
  if (int error = ReserveRoom(**owner)) return error;
  Lock lock(manager.mutex);
  if (!(*owner)->journal.empty())
    if (int error = WithoutThrowing([&] { return manager.Join(**owner), 0; })) {
      manager.container.Latch(error);  // or somebody could commit the half of it
      return error;
    }
  *round = manager.last_round;  // also for one that changes nothing: what it has seen may be no older
  const bool is_idle = manager.Remove(owner->release());
  lock.unlock();
  manager.changed.notify_all();
  if (is_idle) manager.ConsiderCompaction();
  return 0;
}

void VaultTxManager::Join(VaultTx& tx) {
  if (next_round == nullptr) {
    next_round = &Make();
    next_round->round = ++last_round;
    running.insert(next_round);
  }
  for (const JournaledPage& page : tx.journal)
    if (page.state == PageState::kNew || page.state == PageState::kCopied)
      committed[page.number] = {next_round, PlaceOf(page)};
  for (const auto& [number, owner] : tx.adopted) committed[number] = {next_round, 0};
  AddTo(next_round, tx);
}

int VaultTxManager::WaitForRound(uint64_t round, Lock& lock) {
  const uint64_t failures = round_failures;
  if (applied_rounds >= round) return 0;
  most_waiting = std::max(most_waiting, ++waiting_for_round);
  changed.notify_all();  // for who gathers
  int error = 0;
  while (error == 0 && applied_rounds < round) {
    error = container.failure();
    if (error == 0 && round_failures != failures && failed_round >= round) error = round_error;
    if (error != 0) break;
    if (is_committing_round || next_round == nullptr)
      changed.wait(lock);
    else
      error = CommitNextRound(lock);
  }
  --waiting_for_round;
  return error;
}

// Threads that the last round has let go are back in no time. It is worth waiting for them a little: they would have to
// wait for the whole round otherwise.
void VaultTxManager::GatherRound(Lock& lock) {
  const uint32_t expected = std::exchange(most_waiting, waiting_for_round);
  changed.wait_for(lock, round_time / 4, [&] { return waiting_for_round >= expected; });
}

int VaultTxManager::CommitNextRound(Lock& lock) {
  is_committing_round = true;
  GatherRound(lock);
  VaultTx* const begun = std::exchange(next_round, nullptr);
  lock.unlock();
  const auto start = std::chrono::steady_clock::now();
  DropOldCopies(*begun);
  MergeIntoNew(*begun);
  const int error = WriteJournal(*begun);
  const int failure = error == 0 ? CommitWritten(begun) : 0;
  lock.lock();
  round_time = std::chrono::steady_clock::now() - start;
  if (error != 0) GiveUpRound(begun, error);
  return failure;
}

// Its transactions hear of the error. What they did stays in memory, and the next round tries again.
void VaultTxManager::GiveUpRound(VaultTx* round, int error) {
  ++round_failures;
  failed_round = round->round;
  round_error = error;
  is_committing_round = false;
  if (VaultTx* const newer = std::exchange(next_round, round)) {
    for (auto& [number, page] : committed)
      if (page.commit == newer) page.commit = round;
    AddTo(round, *newer);
    round->round = newer->round;
    Remove(newer);
  }
  changed.notify_all();
}

}  // namespace tarn::vault
