#include "vault/entries/entry_table.h"

#include <shared_mutex>

#include "vault/entries/directory.h"

namespace tarn::vault {

namespace {

NodePtr FindNode(VaultEntryTable& table, uint32_t entry) {
  std::lock_guard lock(table.lock);
  auto found = table.nodes.find(entry);
  return found == table.nodes.end() ? nullptr : found->second;
}

void Forget(VaultEntryTable& table, uint32_t entry) {
  std::lock_guard lock(table.lock);
  table.nodes.erase(entry);
}

// True when the caller has to take the entry out of the container; it is then the only one that has it.
bool DropReference(VaultEntryTable& table, VaultEntryNode& node) {
  std::lock_guard lock(table.lock);
  if (node.references > 1 || !node.is_deleted) {
    if (--node.references == 0) table.nodes.erase(node.entry);
    return false;
  }
  return true;
}

int RemoveDeleted(VaultEntryTable& table, uint32_t entry) {
  return VaultChangeTree(table, [&](VaultTx& tx) {
    uint32_t folder = 0;
    if (int error = VaultUnlinkFolder(table, tx, false, &folder)) return error;
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, entry, &records)) return error;
    Forget(table, entry);
    return VaultDirDelete(table, tx, folder, VaultUnlinkName(records.Header()));
  });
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
  std::lock_guard lock(table_->lock);
  if (--table_->operations == 0) table_->idle.notify_all();
}

EntryRef::~EntryRef() {
  if (node_ != nullptr) (void)VaultEntryRelease(EntryRef(std::move(node_)));
}

int VaultChangeTree(VaultEntryTable& table, const std::function<int(VaultTx&)>& work) {
  EntryOperation operation(table);
  if (int error = operation.error()) return error;
  TxOwner tx;
  if (int error = VaultTxBegin(*table.settings.transactions, &tx)) return error;
  std::unique_lock tree(table.tree_lock);
  if (int error = work(*tx)) {
    tx.reset();  // before anybody else looks
    return error;
  }
  tree.unlock();
  return VaultTxCommit(std::move(tx));
}

int VaultReadTree(VaultEntryTable& table, const std::function<int(VaultTx&)>& work) {
  EntryOperation operation(table);
  if (int error = operation.error()) return error;
  TxOwner tx;
  if (int error = VaultTxBegin(*table.settings.transactions, &tx)) return error;
  std::shared_lock tree(table.tree_lock);
  return work(*tx);
}

EntryRef VaultEntryOpenNode(VaultEntryTable& table, uint32_t entry) {
  std::lock_guard lock(table.lock);
  NodePtr& node = table.nodes[entry];
  if (node == nullptr) node = std::make_shared<VaultEntryNode>(table.shared_from_this(), entry);
  ++node->references;
  return EntryRef(node);
}

EntryRef VaultEntryAddRef(const EntryRef& entry) {
  std::lock_guard lock(entry->table->lock);
  ++entry->references;
  return EntryRef(entry.Share());
}

int VaultEntryRelease(EntryRef entry) {
  const NodePtr node = entry.Take();
  if (node == nullptr || !DropReference(*node->table, *node)) return 0;
  const int error = RemoveDeleted(*node->table, node->entry);
  Forget(*node->table, node->entry);  // what is left after an error goes with the next open
  return error;
}

bool VaultEntryIsOpen(VaultEntryTable& table, uint32_t entry) {
  return FindNode(table, entry) != nullptr;
}

int VaultEntryMarkDeleted(VaultEntryTable& table, VaultTx& tx, uint32_t entry) {
  const NodePtr node = FindNode(table, entry);
  if (node == nullptr) return VaultError::kFileNotFound;
  auto set = [&table, node](bool is_deleted) {
    std::lock_guard lock(table.lock);
    node->is_deleted = is_deleted;
  };
  set(true);  // its last user then waits for the tree, and for the end of this transaction
  return VaultTxAddHook(tx, nullptr, [set] { set(false); });
}

int VaultEntrySettle(VaultEntryTable& table, uint32_t entry, EntryLock* lock) {
  const NodePtr node = FindNode(table, entry);
  if (node == nullptr) return 0;
  *lock = {node, std::unique_lock(node->data_lock)};
  return node->data != nullptr ? node->data->FlushAndUnbind() : 0;
}

int VaultChangeEntry(const EntryRef& entry, const std::function<int()>& work, EntryLock* lock) {
  VaultEntryTable& table = *entry->table;
  // A commit that still needs the records' page would keep everybody from the tree while it ends.
  if (int error = VaultTxManagerAwaitPage(*table.settings.transactions, entry->entry)) return error;
  std::lock_guard tree(table.tree_lock);
  *lock = {entry.Share(), std::unique_lock(entry->data_lock)};
  return work();
}

int VaultEntryRead(VaultEntryTable& table, VaultTx& tx, uint32_t entry, EntryRecords* records) {
  if (int error = EntryRecords::Load(tx, entry, records)) return error;
  const NodePtr node = FindNode(table, entry);
  if (node == nullptr) return 0;
  std::lock_guard lock(node->data_lock);
  if (node->data != nullptr) node->data->ShowIn(records);
  return 0;
}

int VaultEntryTableStop(VaultEntryTable& table) {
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
    const int error = node->data->FlushAndUnbind();
    if (first_error == 0) first_error = error;
    node->data.reset();
  }
  return first_error;
}

int VaultEntryTableFlushAll(VaultEntryTable& table) {
  std::vector<uint32_t> entries;
  {
    std::lock_guard lock(table.lock);
    for (const auto& [entry, node] : table.nodes) entries.push_back(entry);
  }
  std::lock_guard tree(table.tree_lock);
  for (uint32_t entry : entries) {
    EntryLock lock;
    if (int error = VaultEntrySettle(table, entry, &lock)) return error;
  }
  return 0;
}

}  // namespace tarn::vault
