// The entries of an open container that somebody has open, and the locks that keep its folders whole.
//
// The tree lock guards all folders and all records of entries. Who looks holds it shared, who changes holds it
// alone, but only while the change is made in a transaction: the barriers are waited for without it. Meanwhile others
// see the change and make theirs, which commit together. So whoever has the tree waits for transactions that are ending,
// never for one that needs the tree.
//
//   return VaultChangeTree(table, [&](VaultTx& tx) {
//     EntryLock lock;                                                      // before the first change
//     if (int error = VaultEntrySettle(table, entry, &lock)) return error;
//     EntryRecords records;
//     if (int error = EntryRecords::Load(tx, entry, &records)) return error;
//     ...
//     return records.Save(tx);
//   });
//
// The data of an open file works in a transaction of its own, as long as it likes. That one may have only pages of
// the data; it takes record pages when it writes back, with VaultChangeEntry, and then ends. Of the two locks the
// tree's goes first: who has only a node's data lock asks neither for the tree nor for records.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "vault/base/rw_lock.h"
#include "vault/base/without_throwing.h"
#include "vault/entries/access_times.h"
#include "vault/entries/awaited_files.h"
#include "vault/errors.h"
#include "vault/names/name_tree.h"
#include "vault/pages/transaction.h"
#include "vault/records/entry_records.h"

namespace tarn::vault {

class VaultEntryTable;
using EntryTablePtr = std::shared_ptr<VaultEntryTable>;

struct KeptTimes {
  bool modified = false;
  bool changed = false;
};

// The data of an open entry, which the layer above knows. Called under the node's data lock.
class OpenData {
 public:
  virtual ~OpenData() = default;

  // Writes everything back in its transaction and commits it. The caller has the tree to itself.
  [[nodiscard]] virtual int FlushAndUnbind() = 0;

  // Puts what is not written back yet in place of what the records say.
  virtual void ShowIn(EntryRecords* records) const = 0;

  // Somebody has set these times: no later change of the data moves them.
  virtual void KeepTimes(const KeptTimes& times) = 0;
};

// One entry that somebody has open. Who has an alternate stream open keeps a reference to its file too.
struct VaultEntryNode {
  VaultEntryNode(EntryTablePtr of, uint32_t its_entry) : table(std::move(of)), entry(its_entry) {}

  const EntryTablePtr table;
  std::atomic<uint32_t> entry;  // of an awaited file a number that is no page's

  std::recursive_mutex data_lock;  // guards the data
  std::unique_ptr<OpenData> data;  // gone once the container is closed

  // The table's own lock guards the rest.
  uint32_t references = 0;
  bool is_deleted = false;  // has no name any more and goes with the last reference
};
using NodePtr = std::shared_ptr<VaultEntryNode>;

// A reference to an open entry. The last one of a deleted entry takes it out of the container, so it must not be
// dropped while any lock is held; VaultEntryRelease tells whether that went well.
class EntryRef {
 public:
  EntryRef() = default;
  explicit EntryRef(NodePtr node) : node_(std::move(node)) {}  // takes over a reference
  EntryRef(EntryRef&&) = default;
  EntryRef& operator=(EntryRef&& other) noexcept {
    std::swap(node_, other.node_);
    return *this;
  }
  ~EntryRef();

  explicit operator bool() const { return node_ != nullptr; }
  VaultEntryNode* operator->() const { return node_.get(); }
  VaultEntryNode& operator*() const { return *node_; }
  NodePtr Share() const { return node_; }
  NodePtr Take() { return std::move(node_); }

 private:
  NodePtr node_;
};

enum class NameCase : int {
  kIgnored = 0,  // names that differ only in case are the same
  kExact = 1,
  kPreferred = 2,  // stored as given; the exact name is looked for first, then one that differs in case
};

struct EntryTableSettings {
  VaultTxManager* transactions = nullptr;
  VaultTreeDescriptor names = {};
  NameCase name_case = NameCase::kIgnored;
  uint32_t root = 0;  // the root folder
  bool keeps_access_times = false;

  // Frees the data pages of an entry that goes; `root` is what its record kDataRoot names.
  std::function<int(VaultTx& tx, uint32_t root, const SizeRecord& size)> free_data = {};

  // Called at the end of an operation when no other one runs. Its caller holds no lock.
  std::function<void()> when_idle = {};
};

class VaultEntryTable : public std::enable_shared_from_this<VaultEntryTable> {
 public:
  explicit VaultEntryTable(EntryTableSettings given)
      : settings(std::move(given)), access_times(settings.keeps_access_times) {}

  const EntryTableSettings settings;
  VaultRwLock tree_lock;
  std::atomic<uint64_t> moved_pages = 0;  // since the container was opened
  AccessTimes access_times;

  std::mutex lock;  // guards all below; taken inside all others
  std::unordered_map<uint32_t, NodePtr> nodes;
  AwaitedFiles awaited;
  std::vector<uint32_t> wanted;  // of those
  uint32_t last_awaited = 0;     // the number that one got last
  uint32_t operations = 0;
  bool is_closing = false;
  std::condition_variable idle;  // no operation runs
};

// A page has another number now, while no transaction runs but the one that moved it. Whoever remembered page numbers
// from an earlier transaction looks at `moved_pages` in the next one.
void VaultEntryTableRelocate(VaultEntryTable& table, uint32_t from, uint32_t to);

// Everything that somebody does with the container is counted, so that closing it can wait. The functions below
// count themselves. Memory that runs out in one leaves nobody knows what half done: then the container fails.
class EntryOperation {
 public:
  explicit EntryOperation(VaultEntryTable& table);
  ~EntryOperation();
  EntryOperation(const EntryOperation&) = delete;
  EntryOperation& operator=(const EntryOperation&) = delete;
  int error() const { return table_ != nullptr ? 0 : int{VaultError::kFileClosed}; }

 private:
  VaultEntryTable* table_ = nullptr;
  const EndedByException is_thrown_;
};

// Waits for running operations, has all data written back and lets go of it. Later operations get kFileClosed.
// Returns the first error.
[[nodiscard]] int VaultEntryTableStop(VaultEntryTable& table);

// From when on a change survives a power cut: when its call returns, or when a later one is safe. Then nobody waits for
// the disk, and others see it all the same.
enum class Safe { kNow, kLater };

using TreeWork = std::function<int(VaultTx&)>;

// Runs the work in a transaction of its own, with the tree to itself. It may run again from the start after it was
// rolled back, so whatever it changes in memory has to bear that.
[[nodiscard]] int VaultChangeTree(VaultEntryTable& table, const TreeWork& work, Safe safe = Safe::kNow);

// The same for work that changes nothing.
[[nodiscard]] int VaultReadTree(VaultEntryTable& table, const TreeWork& work);

// Returns when all changes are safe that were made before.
[[nodiscard]] int VaultAwaitChanges(VaultEntryTable& table);

// Opens the entry, or adds a reference. The caller holds the tree lock.
EntryRef VaultEntryOpenNode(VaultEntryTable& table, uint32_t entry);
EntryRef VaultEntryAddRef(const EntryRef& entry);
[[nodiscard]] int VaultEntryRelease(EntryRef entry);
bool VaultEntryIsOpen(VaultEntryTable& table, uint32_t entry);

// The open entry loses its name with this transaction, and its last user takes it out of the container. kFileNotFound
// when nobody has it open.
[[nodiscard]] int VaultEntryMarkDeleted(VaultEntryTable& table, VaultTx& tx, uint32_t entry);

// Opens a file that will be made later; no reference when too many are awaited. The caller holds the tree lock and
// knows that the name is free.
EntryRef VaultEntryAwait(VaultEntryTable& table, AwaitedFile file);

// 0, or kFileAwaited, with which the work on the tree has to end: it will be repeated. No name asks for all.
[[nodiscard]] int VaultCheckAwaited(VaultEntryTable& table, uint32_t folder,
                                    std::optional<std::u16string_view> name = {});

// The same for work that needs the records of an open file.
[[nodiscard]] int VaultCheckAwaited(VaultEntryTable& table, const VaultEntryNode& node);

// Makes the file. If the transaction fails, the file is awaited again with what this put into `made`.
[[nodiscard]] int VaultEntryMakeAwaited(VaultEntryNode& node, VaultTx& tx, AwaitedFile* made);
void VaultEntryAwaitAgain(VaultEntryNode& node, AwaitedFile file);

// Keeps the data of an entry as it is.
struct EntryLock {
  NodePtr node;
  std::unique_lock<std::recursive_mutex> data;
};

// Before a transaction changes an entry's records: has its open data written back, and keeps it so until the lock
// goes. Call it before the transaction changes anything, since that ends another one.
[[nodiscard]] int VaultEntrySettle(VaultEntryTable& table, uint32_t entry, EntryLock* lock);

// Times that were set on an entry hold against what its users write, until all have closed it.
void VaultEntryKeepTimes(VaultEntryTable& table, uint32_t entry, const KeptTimes& times);

// For open data that is written back: runs the work that changes the records, in the transaction of the data, with
// both locks. Afterwards only the data lock stays, until the commit is safe. The caller holds neither before.
[[nodiscard]] int VaultChangeEntry(const EntryRef& entry, const std::function<int()>& work, EntryLock* lock);

// Reads the records as they will be once the open data is written back. The caller holds the tree lock.
[[nodiscard]] int VaultEntryRead(VaultEntryTable& table, VaultTx& tx, uint32_t entry, EntryRecords* records);

// Has all open data written back.
[[nodiscard]] int VaultEntryTableFlushAll(VaultEntryTable& table);

}  // namespace tarn::vault
