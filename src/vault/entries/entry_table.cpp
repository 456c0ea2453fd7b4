#include "vault/entries/entry_table.h"

#include <new>
#include <shared_mutex>

#include "vault/entries/directory.h"
#include "vault/names/name_keys.h"

namespace tarn::vault {

namespace {

struct NodeDamage {
  enum : uint8_t { kModule = 17 };
  enum : uint16_t { kNoName = 4195 };
};

NodePtr FindNode(VaultEntryTable& table, uint32_t entry) {
  std::lock_guard lock(table.lock);
  auto found = table.nodes.find(entry);
  return found == table.nodes.end() ? nullptr : found->second;
}

// Another entry may have its number by now.
void Forget(VaultEntryTable& table, const VaultEntryNode& node) {
  std::lock_guard lock(table.lock);
  const auto found = table.nodes.find(node.entry);
  if (found != table.nodes.end() && found->second.get() == &node) table.nodes.erase(found);
}

// True when the caller has to take the entry out of the container; it is then the only one that has it.
bool DropReference(VaultEntryTable& table, VaultEntryNode& node) {
  std::lock_guard lock(table.lock);
  if (node.references > 1 || !node.is_deleted) {
    if (--node.references == 0) {
      table.nodes.erase(node.entry);
      table.awaited.Take(node.entry);
    }
    return false;
  }
  return true;
}

// Awaited files have numbers that no container has pages for. Twice as many as are needed leave some for those that are
// awaited again.
constexpr uint32_t kMostAwaited = 1024, kFirstAwaited = UINT32_MAX - 2 * kMostAwaited;

// The caller holds the table's lock.
uint32_t FreeNumber(VaultEntryTable& table) {
  uint32_t& last = table.last_awaited;
  do last = last < UINT32_MAX - 1 ? std::max(last + 1, kFirstAwaited) : kFirstAwaited;
  while (table.nodes.contains(last));
  return last;
}

// Gives the node another number.
void Renumber(VaultEntryNode& node, uint32_t entry) {
  VaultEntryTable& table = *node.table;
  auto found = table.nodes.extract(node.entry);
  node.entry = entry;
  if (found.empty()) return;
  found.key() = entry;
  table.nodes.insert(std::move(found));
}

// Has those files made that somebody asked for.
int MakeWanted(VaultEntryTable& table) {
  std::vector<uint32_t> wanted;
  {
    std::lock_guard lock(table.lock);
    wanted = std::move(table.wanted);
    table.wanted.clear();
  }
  std::lock_guard tree(table.tree_lock);
  for (uint32_t number : wanted) {
    EntryLock lock;
    if (int error = VaultEntrySettle(table, number, &lock)) return error;
  }
  return 0;
}

int ChangeTree(VaultEntryTable& table, const TreeWork& work, uint64_t* round) {
  for (;;) {
    TxOwner tx;
    if (int error = VaultTxBegin(*table.settings.transactions, &tx)) return error;
    VaultTxBuildOnJoined(*tx);
    std::unique_lock tree(table.tree_lock);
    int error = work(*tx);
    if (error == 0) error = VaultTxJoin(&tx, round);
    if (error != 0) tx.reset();  // before anybody else looks
    tree.unlock();
    if (error != VaultError::kFileAwaited) return error;
    if (int failed = MakeWanted(table)) return failed;
  }
}

// `is_deleted` is false when the transaction that had deleted the entry was rolled back meanwhile.
int RemoveDeleted(VaultEntryTable& table, const VaultEntryNode& node, bool* is_deleted) {
  return VaultChangeTree(table, [&](VaultTx& tx) {
    {
      std::lock_guard lock(table.lock);
      *is_deleted = node.is_deleted;
    }
    if (!*is_deleted) return 0;
    const uint32_t entry = node.entry;
    uint32_t folder = 0;
    if (int error = VaultUnlinkFolder(table, tx, false, &folder)) return error;
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, entry, &records)) return error;
    Forget(table, node);
    const int error = VaultDirDelete(table, tx, folder, VaultUnlinkName(records.Header()));
    return error == VaultError::kFileNotFound
               ? VaultTxReportDamage(tx, NodeDamage::kModule, NodeDamage::kNoName, entry)
               : error;
  });
}

int WriteAccessTimes(VaultEntryTable& table) {
  return VaultChangeTree(table, [&table](VaultTx& tx) { return table.access_times.Write(tx); });
}

// What can as well happen another time: its failures are nobody's.
void TidyUp(VaultEntryTable& table) {
  try {
    if (table.access_times.AreMany()) (void)WriteAccessTimes(table);
    if (table.settings.when_idle) table.settings.when_idle();
  } catch (const std::bad_alloc&) {
  }
}

}  // namespace

EntryOperation::EntryOperation(VaultEntryTable& table) {
  std::lock_guard lock(table.lock);
  if (table.is_closing) return;
  ++table.operations;
  table_ = &table;
}

EntryOperation::~EntryOperation() {
  if (table_ == nullptr) return;
  if (is_thrown_) (void)VaultTxManagerFail(*table_->settings.transactions, VaultError::kOutOfMemory);
  std::unique_lock lock(table_->lock);
  if (table_->operations == 1 && !table_->is_closing && !is_thrown_) {
    lock.unlock();
    TidyUp(*table_);
    lock.lock();
  }
  if (--table_->operations == 0) table_->idle.notify_all();
}

void VaultEntryTableRelocate(VaultEntryTable& table, uint32_t from, uint32_t to) {
  std::lock_guard lock(table.lock);
  ++table.moved_pages;
  table.access_times.Renumber(from, to);
  if (auto node = table.nodes.find(from); node != table.nodes.end()) Renumber(*node->second, to);
  table.awaited.Renumber(from, to);
}

EntryRef::~EntryRef() {
  if (node_ == nullptr) return;
  (void)WithoutThrowing([this] { return VaultEntryRelease(EntryRef(std::move(node_))); });
}

int VaultChangeTree(VaultEntryTable& table, const TreeWork& work, Safe safe) {
  EntryOperation operation(table);
  if (int error = operation.error()) return error;
  uint64_t round = 0;
  if (int error = ChangeTree(table, work, &round)) return error;
  return safe == Safe::kNow ? VaultTxManagerAwaitRound(*table.settings.transactions, round) : 0;
}

int VaultAwaitChanges(VaultEntryTable& table) {
  EntryOperation operation(table);
  if (int error = operation.error()) return error;
  return VaultTxManagerAwaitRound(*table.settings.transactions);
}

int VaultReadTree(VaultEntryTable& table, const TreeWork& work) {
  EntryOperation operation(table);
  if (int error = operation.error()) return error;
  for (;;) {
    TxOwner tx;
    if (int error = VaultTxBegin(*table.settings.transactions, &tx)) return error;
    std::shared_lock tree(table.tree_lock);
    const int error = work(*tx);
    tree.unlock();
    tx.reset();
    if (error != VaultError::kFileAwaited) return error;
    if (int failed = MakeWanted(table)) return failed;
  }
}

EntryRef VaultEntryAwait(VaultEntryTable& table, AwaitedFile file) {
  std::lock_guard lock(table.lock);
  if (table.awaited.size() >= kMostAwaited) return {};
  const uint32_t number = FreeNumber(table);
  const NodePtr node = std::make_shared<VaultEntryNode>(table.shared_from_this(), number);
  node->references = 1;
  table.nodes[number] = node;
  table.awaited.Add(number, std::move(file));
  return EntryRef(node);
}

int VaultCheckAwaited(VaultEntryTable& table, uint32_t folder, std::optional<std::u16string_view> name) {
  std::lock_guard lock(table.lock);
  const std::optional<uint32_t> number = table.awaited.Find(folder, name);
  if (!number) return 0;
  table.wanted.push_back(*number);
  return VaultError::kFileAwaited;
}

int VaultCheckAwaited(VaultEntryTable& table, const VaultEntryNode& node) {
  std::lock_guard lock(table.lock);
  if (!table.awaited.Has(node.entry)) return 0;
  table.wanted.push_back(node.entry);
  return VaultError::kFileAwaited;
}

int VaultEntryMakeAwaited(VaultEntryNode& node, VaultTx& tx, AwaitedFile* made) {
  VaultEntryTable& table = *node.table;
  {
    std::lock_guard lock(table.lock);
    std::optional<AwaitedFile> file = table.awaited.Take(node.entry);
    if (!file) return VaultError::kFileClosed;
    *made = std::move(*file);
  }
  uint32_t entry = 0;
  const int error = VaultDirCreateEntry(table, tx, made->folder, made->name, made->header, &entry);
  std::lock_guard lock(table.lock);
  if (error != 0)
    table.awaited.Add(node.entry, *made);
  else
    Renumber(node, entry);
  return error;
}

void VaultEntryAwaitAgain(VaultEntryNode& node, AwaitedFile file) {
  VaultEntryTable& table = *node.table;
  std::lock_guard lock(table.lock);
  Renumber(node, FreeNumber(table));
  table.awaited.Add(node.entry, std::move(file));
}

EntryRef VaultEntryOpenNode(VaultEntryTable& table, uint32_t entry) {
  std::lock_guard lock(table.lock);
  auto node = table.nodes.find(entry);
  if (node == table.nodes.end())
    node =
        table.nodes.emplace(entry, std::make_shared<VaultEntryNode>(table.shared_from_this(), entry)).first;
  ++node->second->references;
  return EntryRef(node->second);
}

EntryRef VaultEntryAddRef(const EntryRef& entry) {
  std::lock_guard lock(entry->table->lock);
  ++entry->references;
  return EntryRef(entry.Share());
}

int VaultEntryRelease(EntryRef entry) {
  const NodePtr node = entry.Take();
  while (node != nullptr && DropReference(*node->table, *node)) {
    bool is_deleted = true;
    const int error = RemoveDeleted(*node->table, *node, &is_deleted);
    if (!is_deleted && error == 0) continue;
    Forget(*node->table, *node);  // what is left after an error goes with the next open
    return error;
  }
  return 0;
}

bool VaultEntryIsOpen(VaultEntryTable& table, uint32_t entry) {
  return FindNode(table, entry) != nullptr;
}

int VaultEntryMarkDeleted(VaultEntryTable& table, VaultTx& tx, uint32_t entry) {
  NodePtr node;
  {
    std::lock_guard lock(table.lock);
    const auto found = table.nodes.find(entry);
    if (found == table.nodes.end()) return VaultError::kFileNotFound;
    node = found->second;
    node->is_deleted = true;  // its last user then waits for the tree, and for the end of this transaction
  }
  return VaultTxAddHook(tx, nullptr, [&table, node] {
    std::lock_guard lock(table.lock);
    node->is_deleted = false;
  });
}

int VaultEntrySettle(VaultEntryTable& table, uint32_t entry, EntryLock* lock) {
  const NodePtr node = FindNode(table, entry);
  if (node == nullptr) return 0;
  *lock = {node, std::unique_lock(node->data_lock)};
  return node->data != nullptr ? node->data->FlushAndUnbind() : 0;
}

void VaultEntryKeepTimes(VaultEntryTable& table, uint32_t entry, const KeptTimes& times) {
  const NodePtr node = FindNode(table, entry);
  if (node == nullptr) return;
  std::lock_guard lock(node->data_lock);
  if (node->data != nullptr) node->data->KeepTimes(times);
}

int VaultChangeEntry(const EntryRef& entry, const std::function<int()>& work, EntryLock* lock) {
  std::lock_guard tree(entry->table->tree_lock);
  *lock = {entry.Share(), std::unique_lock(entry->data_lock)};
  return work();
}

int VaultEntryRead(VaultEntryTable& table, VaultTx& tx, uint32_t entry, EntryRecords* records) {
  if (int error = EntryRecords::Load(tx, entry, records)) return error;
  table.access_times.ShowIn(records);
  const NodePtr node = FindNode(table, entry);
  if (node == nullptr) return 0;
  std::lock_guard lock(node->data_lock);
  if (node->data != nullptr) node->data->ShowIn(records);
  return 0;
}

int VaultEntryTableStop(VaultEntryTable& table) {
  if (table.access_times.AreThere()) (void)WithoutThrowing([&] { return WriteAccessTimes(table); });
  std::unordered_map<uint32_t, NodePtr> nodes;
  {
    std::unique_lock lock(table.lock);
    table.is_closing = true;
    table.idle.wait(lock, [&table] { return table.operations == 0; });
    nodes = std::move(table.nodes);
    table.nodes.clear();
  }
  int first_error = 0;
  std::lock_guard tree(table.tree_lock);
  for (const auto& [entry, node] : nodes) {
    std::lock_guard lock(node->data_lock);
    if (node->data == nullptr) continue;
    int error = 0;
    try {
      error = node->data->FlushAndUnbind();
    } catch (const std::bad_alloc&) {  // nobody knows how far its commit came
      error = VaultTxManagerFail(*table.settings.transactions, VaultError::kOutOfMemory);
    }
    if (first_error == 0) first_error = error;
    node->data.reset();
  }
  return first_error;
}

int VaultEntryTableFlushAll(VaultEntryTable& table) {
  std::vector<NodePtr> nodes;
  {
    std::lock_guard lock(table.lock);
    for (const auto& [entry, node] : table.nodes) nodes.push_back(node);
  }
  std::lock_guard tree(table.tree_lock);
  for (const NodePtr& node : nodes) {
    std::lock_guard lock(node->data_lock);
    if (node->data == nullptr) continue;
    if (int error = node->data->FlushAndUnbind()) return error;
  }
  return 0;
}

}  // namespace tarn::vault
