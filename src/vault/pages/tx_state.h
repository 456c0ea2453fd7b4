// What transactions and their manager know of each other. For the .cpp files of this folder.
#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "vault/base/without_throwing.h"
#include "vault/pages/transaction.h"

namespace tarn::vault {

struct VaultPageLock {
  VaultTx* owner = nullptr;
  uint32_t count = 0;
  uint32_t taken = 0;  // how many pages the transaction had taken before
  uint8_t type = PageType::kNone;
  uint8_t state = PageState::kNone;
  uint32_t link = 0;  // of a copied page its copy, of a copy its home, of a moved page its new location
};

// The latest change of a page by a commit that is not over.
struct CommittedPage {
  VaultTx* commit = nullptr;
  uint32_t place = 0;  // where its bytes are; 0: nobody may look before the commit is applied
};

class VaultTx {
 public:
  explicit VaultTx(VaultTxManager& of) : manager(of) {}

  enum class Stage {
    kRunning,
    kApplied,  // counts and is in place; its slot still names it
    kEnding,   // somebody is giving its pages back
  };

  VaultTxManager& manager;
  std::list<VaultTx>::iterator place;  // among the manager's
  const EndedByException is_thrown;
  std::vector<uint32_t> pages;  // that it has locked, in that order
  uint32_t taken = 0;           // pages that it locked, ever
  bool joins = false;           // commits with others, and may build on what they have joined
  bool moves_pages = false;
  std::unordered_map<uint32_t, uint32_t> adopted;  // pages, and the owners that the commit names in them
  std::vector<std::function<int()>> commit_hooks;
  std::vector<std::function<void()>> rollback_hooks;

  // Of its commit:
  std::vector<JournaledPage>
      journal;              // oldest first; a page comes again if transactions have joined that changed it
  uint32_t chain_head = 0;  // the page that the slot names, and through it the others
  std::vector<uint32_t> linked;    // the pages of the chain, oldest first
  std::vector<uint32_t> new_data;  // pages that the journal says nothing of, and that it newly names
  std::vector<uint32_t> free_at_end;
  uint32_t gives_back = 0;  // pages, once it has ended
  uint64_t round = 0;       // of transactions that commit together; 0 for one that commits alone

  // The manager's lock guards the rest.
  Stage stage = Stage::kRunning;
  VaultTx* waits_for = nullptr;
  uint64_t applied_barrier = 0;  // covers the applied pages
  uint64_t cleared_barrier = 0;  // covers the header without its slot; 0 while the slot names it
};

class VaultTxManager {
 public:
  using Lock = std::unique_lock<std::mutex>;

  VaultTxManager(VaultContainer& of, VaultBitmap& its_bitmap, VaultPageCache& its_cache,
                 TxManagerSettings given);
  ~VaultTxManager();

  // The owner of the page's lock if it is somebody else.
  VaultTx* OtherOwner(uint32_t number, const VaultTx* tx) const;
  VaultPageLock* LockOf(const VaultTx& tx, uint32_t number);

  // What commits that are not over have done to the page; nullptr when the container has it as it is.
  const CommittedPage* Unfinished(uint32_t number) const;
  const CommittedPage* Unapplied(uint32_t number) const;

  // Takes the page for the transaction, or counts once more. The caller holds the lock and nobody else the page.
  VaultPageLock& Take(VaultTx& tx, uint32_t number, uint8_t type, uint8_t state);

  // Waits until nobody else changes the page, and until the transaction may see what was committed of it.
  [[nodiscard]] int WaitForPage(VaultTx& tx, uint32_t number, PageAccess access, Lock& lock);

  // Takes over what the transaction did, into the round that will commit next.
  void Join(VaultTx& tx);

  // Returns when the round is applied. Somebody has to commit it: the first who waits does.
  [[nodiscard]] int WaitForRound(uint64_t round, Lock& lock);

  // Makes the written journal safe and names it in a slot, or seals it. The commit counts when this returns 0.
  [[nodiscard]] int RegisterCommit(VaultTx& tx);

  // Brings an applied commit one step nearer to its end. Opens the lock; the commit may be gone afterwards.
  [[nodiscard]] int Advance(const VaultTx& commit, Lock& lock);

  // Ends all commits whose slots are known to be cleared on the disk.
  [[nodiscard]] int EndCleared();

  // Gives pages back that nobody has locked.
  [[nodiscard]] int FreePages(const std::vector<uint32_t>& pages);
  // The same for those of a commit. One that somebody still reads stays until the next call.
  [[nodiscard]] int FreeCommitted(std::vector<uint32_t> pages);
  // The same for what a transaction that ends leaves behind. Its locks go first: as soon as a page is free,
  // another transaction takes it and locks it.
  // Only those taken since are concerned.
  [[nodiscard]] int FreePages(VaultTx& tx, const std::vector<uint32_t>& pages, uint32_t taken = 0);

  // A page for a working copy: best one that held the last copy of the same page, of which little has to be written anew.
  // They are kept for that until somebody needs room, or an end of all commits.
  uint32_t TakeSpare(uint32_t home);
  [[nodiscard]] int FreeSpares();
  // Takes some, and again as long as the container or the disk is full and something can be given back for it. Who frees
  // more than he takes may use the reserve's room, too.
  [[nodiscard]] int FindRoom(const std::function<int()>& take, bool may_use_reserve = false);

  // Adds one that does nothing yet. The caller holds the lock.
  VaultTx& Make();

  // Removes the transaction and its locks, and wakes all who wait.
  void End(VaultTx* tx);
  // The same for who has the lock and wakes them himself. Tells whether no other transaction is running.
  bool Remove(VaultTx* tx);

  // Leaves everything as it is, for the next open to recover, also the locks that name the transaction.
  void Abandon(VaultTx* tx);

  int Fail(int error);

  // Gives back what new pages don't use, once there are so many of them.
  void TrimPages(size_t least);

  // The last running transaction has ended.
  void ConsiderCompaction();
  uint32_t FreeSoon();  // pages that finished commits will give back
  void TellActivity();

  ReaderGate still_pages;  // closed during a pause

  VaultContainer& container;
  VaultBitmap& bitmap;
  VaultPageCache& cache;
  const TxManagerSettings settings;

  // Guards everything below. Outermost of the container's locks.
  std::mutex mutex;
  std::condition_variable changed;  // a transaction ended or was applied, or the container failed
  std::unordered_map<uint32_t, VaultPageLock> locks;
  std::list<VaultTx> transactions;  // abandoned ones, too
  std::unordered_set<VaultTx*> running;
  std::unordered_map<uint32_t, CommittedPage> committed;
  VaultTx* next_round = nullptr;  // the transactions that have joined since the last one began to commit
  uint64_t last_round = 0;
  uint64_t applied_rounds = 0;
  bool is_committing_round = false;
  uint32_t waiting_for_round = 0;          // threads
  uint32_t most_waiting = 0;               // at any time since the last round began
  std::chrono::nanoseconds round_time{0};  // that the last one took
  uint64_t round_failures = 0;
  uint64_t failed_round = 0;  // the last one that could not be written
  int round_error = 0;
  std::vector<uint32_t> still_read;                    // free but for that
  std::vector<uint32_t> to_trim;                       // new since the last time
  std::unordered_multimap<uint32_t, uint32_t> spares;  // by the page that they were copies of
  std::vector<VaultTx*> applied;                       // commits that count and still have a slot or pages
  std::array<VaultTx*, kSlotCount> slots = {};
  uint32_t being_registered = 0;  // commits that are neither applied nor given up
  bool last_was_alone = true;     // when it came, no other was being registered
  VaultTx* sealed = nullptr;      // the last commit with a seal, unless it needs that no more
  uint64_t last_seal = 0;
  uint64_t older_seal_barrier = 0;  // covers all that the one before it did
  bool is_paused = false;
  bool pause_yields = false;    // whoever paused ends it when somebody waits
  uint32_t waits_to_begin = 0;  // transactions
  uint32_t waiting_for_pages = 0;
  uint32_t trimming = 0;  // threads
  uint64_t ended = 0;     // how many have given their pages back

  std::mutex compaction_mutex;  // guards the four below; taken alone
  uint32_t compaction_threshold;
  std::function<bool()> may_compact;
  std::function<void(uint32_t free)> wake;
  std::function<void()> activity;

  // The caller holds the lock.
  void ReleaseLocks(VaultTx& tx, uint32_t taken = 0);

 private:
  void TrimPages(VaultTx& holder, const std::vector<uint32_t>& pages);
  void TrimPage(const VaultTx& holder, uint32_t number);
  [[nodiscard]] int GiveBackRoom(bool may_use_reserve, bool* has_found_some);
  [[nodiscard]] int CommitNextRound(Lock& lock);
  void GatherRound(Lock& lock);
  void GiveUpRound(VaultTx* round, int error);
  [[nodiscard]] int WriteSlots(VaultTx* added, uint64_t* ticket, Lock& lock);
  bool CanClear(const VaultTx& commit);
  bool MaySeal(const VaultTx& tx);
  bool MakeSeal(const VaultTx& tx, Seal* seal);
  [[nodiscard]] int ClearSlots(Lock& lock);
  [[nodiscard]] int WriteSeal(VaultTx& tx, Seal* seal);
  bool AreSlotsFree() const;
  bool HasSlot();
  [[nodiscard]] int WaitForSlot(Lock& lock);
};

// What the transaction has done to pages since it had taken so many.
std::vector<JournaledPage> JournaledPages(VaultTx& tx, uint32_t taken = 0);

// Once a commit counts its pages have to reach their places, on a full disk, too. The transaction goes on after an error;
// in a round it would keep all others from committing.
[[nodiscard]] int ReserveRoom(VaultTx& tx);

// Of a transaction or a round of them. After an error nothing has happened.
[[nodiscard]] int WriteJournal(VaultTx& tx);
// Makes it count and puts it in place. An error is the container's.
[[nodiscard]] int CommitWritten(VaultTx* tx);

}  // namespace tarn::vault
