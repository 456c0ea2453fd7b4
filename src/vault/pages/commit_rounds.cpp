// Transactions that commit together. While one round waits for its barriers, the next one gathers: its transactions have
// written their journals, each linked to the one before, and may have changed pages that the other round has changed too.
// A round begins when the one before is applied. Its own first barrier makes that safe, so that one write of the header
// takes the old slot out and puts the new one in.

#include <utility>

#include "vault/pages/tx_state.h"

namespace tarn::vault {

namespace {

// Data and its index change when they are applied, so nobody may look at them before.
uint32_t PlaceOf(const JournaledPage& page) {
  if (IsOfKind(page.type, kAnyDataPage)) return 0;
  return page.state == PageState::kCopied ? page.link : page.number;
}

}  // namespace

uint64_t VaultTxManager::Join(VaultTx* tx) {
  if (next_round == nullptr) {
    next_round = new VaultTx(*this);
    next_round->round = ++last_round;
    running.insert(next_round);
  }
  VaultTx& round = *next_round;
  for (const JournaledPage& page : tx->journal)
    if (page.state == PageState::kNew || page.state == PageState::kCopied)
      committed[page.number] = {&round, PlaceOf(page)};
  for (const auto& [number, owner] : tx->adopted) committed[number] = {&round, 0};
  round.journal.insert(round.journal.end(), tx->journal.begin(), tx->journal.end());
  round.adopted.insert(tx->adopted.begin(), tx->adopted.end());
  round.commit_hooks.insert(round.commit_hooks.end(), tx->commit_hooks.begin(), tx->commit_hooks.end());
  round.chain_head = tx->chain_head;
  Remove(tx);
  return round.round;
}

int VaultTxManager::WaitForRound(uint64_t round, Lock& lock) {
  while (applied_rounds < round) {
    if (int error = container.failure()) return error;
    if (is_committing_round || is_joining || next_round == nullptr) {
      changed.wait(lock);
      continue;
    }
    VaultTx* const joined = std::exchange(next_round, nullptr);
    is_committing_round = true;
    lock.unlock();
    const int error = CommitWritten(joined);
    lock.lock();
    if (error != 0) return error;
  }
  return 0;
}

}  // namespace tarn::vault
