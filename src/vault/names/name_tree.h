// The names in a folder: a b-tree of pages whose keys are names and the entries that have them. Inner nodes hold
// keys too, and every node names its parent, the root the record page that refers to it.
//
// The tree knows keys only as bytes that begin with two page numbers; who calls says where a key belongs. Reading
// wants the tree lock, changing wants it alone (entries/entry_table.h), and nobody may hold a page meanwhile.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "vault/pages/transaction.h"

namespace tarn::vault {

struct TreeOffset {
  enum : uint32_t { kLevel = 24, kKeySize = 26, kCount = 28, kChildren = kPageHeaderSize };
};

// How a container's nodes are laid out; by its page size and the length of names in its header.
struct VaultTreeDescriptor {
  uint32_t page_size = 0;
  uint32_t inline_units = 0;  // of a name, in its key
  uint32_t key_size = 0;
  uint32_t max_keys = 0;
  std::function<int(uint32_t level)> node_created = {};  // for the room that changes of the tree need

  uint32_t ChildAt(uint32_t index) const { return TreeOffset::kChildren + 4 * index; }
  uint32_t KeyAt(uint32_t index) const { return ChildAt(max_keys + 1) + key_size * index; }
};
VaultTreeDescriptor VaultDescribeTree(uint32_t page_size, uint32_t inline_units);

// Both pages have the node that holds the key as their owner.
struct KeyOffset {
  enum : uint32_t { kEntry = 0, kChain = 4, kName = 8 };
};

// A key, and the node that it is in.
struct TreeKey {
  std::vector<uint8_t> bytes;
  uint32_t node = 0;

  uint32_t entry() const { return LoadLittle<uint32_t>(bytes.data() + KeyOffset::kEntry); }
  uint32_t chain() const { return LoadLittle<uint32_t>(bytes.data() + KeyOffset::kChain); }
};

struct VaultTree {
  uint32_t root = 0;   // 0 = empty
  uint32_t owner = 0;  // that the root has to name; 0 is not checked
};

// Where something is, seen from a key: before it (negative), at it (0) or behind it. Keys that it calls equal stand
// together.
using TreeOrder = std::function<int(const uint8_t* key, uint32_t node, int* order)>;

// Any of the equal keys; kFileNotFound when there is none.
[[nodiscard]] int VaultTreeSearch(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                                  const TreeOrder& order, TreeKey* found);

// Visits the keys from a place on, in their order, or from the first one behind it, until the visitor sets `stop`. What it
// gets stays only during the call.
using TreeKeyVisitor = std::function<int(const uint8_t* key, uint32_t node, bool* stop)>;
[[nodiscard]] int VaultTreeList(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                                const TreeOrder& order, bool behind, const TreeKeyVisitor& visit);

// Visits all equal keys in their order until the visitor sets `stop`. Without an order, all keys.
using TreeVisitor = std::function<int(const TreeKey& key, bool* stop)>;
[[nodiscard]] int VaultTreeWalk(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                                const TreeOrder& order, const TreeVisitor& visit);

// The pages of all nodes, parents first.
[[nodiscard]] int VaultTreeListNodes(VaultTx& tx, const VaultTreeDescriptor& descriptor,
                                     const VaultTree& tree, std::vector<uint32_t>* nodes);

// All keys of a damaged tree that can still be reached, and the nodes that can't be read or that `claim` refuses.
[[nodiscard]] int VaultTreeSalvage(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                                   const std::function<bool(uint32_t node)>& claim,
                                   std::vector<TreeKey>* keys, std::vector<uint32_t>* lost);

// kNameExists when there is an equal key. Whoever calls stores the root if it changed.
[[nodiscard]] int VaultTreeInsert(VaultTx& tx, const VaultTreeDescriptor& descriptor, VaultTree* tree,
                                  const TreeOrder& order, std::span<const uint8_t> key);

// kFileNotFound when there is no equal key. `removed` names the node that had it. The last key takes the root along.
[[nodiscard]] int VaultTreeDelete(VaultTx& tx, const VaultTreeDescriptor& descriptor, VaultTree* tree,
                                  const TreeOrder& order, TreeKey* removed);

// Frees all nodes; what the keys refer to is the caller's.
[[nodiscard]] int VaultTreeRelease(VaultTx& tx, const VaultTreeDescriptor& descriptor, VaultTree* tree);

}  // namespace tarn::vault
