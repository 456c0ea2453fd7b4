// The keys of folders. A key holds the beginning of a name, and the page chain with the rest if there is one.
// Names are compared without the case of A to Z first; where the exact case counts, it decides between those that
// are equal so far. The order is stored in the containers.
#pragma once

#include <string>
#include <string_view>

#include "vault/names/name_tree.h"
#include "vault/pages/page_chain.h"

namespace tarn::vault {

constexpr char16_t VaultFoldCase(char16_t unit) {
  return unit >= u'A' && unit <= u'Z' ? static_cast<char16_t>(unit + (u'a' - u'A')) : unit;
}

// Negative, 0 or positive, over as many units as both have to have, or up to a zero unit in the first.
int VaultCompareNames(const char16_t* first, const char16_t* second, size_t units, bool exact_case);

// The place of a name. The transaction and the descriptor have to stay as long as the order is used.
TreeOrder VaultNameOrder(VaultTx& tx, const VaultTreeDescriptor& descriptor, std::u16string_view name,
                         bool exact_case);

// All names that begin with these units, whatever their case. Only as many are looked at as a key holds.
TreeOrder VaultPrefixOrder(const VaultTreeDescriptor& descriptor, std::u16string_view prefix);

[[nodiscard]] int VaultKeyFromName(VaultTx& tx, const VaultTreeDescriptor& descriptor,
                                   std::u16string_view name, uint32_t entry, TreeKey* key);

// For a key that is in no tree: its long name's pages are used again.
[[nodiscard]] int VaultKeySetName(VaultTx& tx, const VaultTreeDescriptor& descriptor,
                                  std::u16string_view name, TreeKey* key);

// The key is given by its bytes and the node that it is in.
[[nodiscard]] int VaultKeyGetName(VaultTx& tx, const VaultTreeDescriptor& descriptor, const uint8_t* key,
                                  uint32_t node, std::u16string* name);
[[nodiscard]] inline int VaultKeyGetName(VaultTx& tx, const VaultTreeDescriptor& descriptor,
                                         const TreeKey& key, std::u16string* name) {
  return VaultKeyGetName(tx, descriptor, key.bytes.data(), key.node, name);
}

// Frees the pages of a long name.
[[nodiscard]] int VaultKeyFreeName(VaultTx& tx, const TreeKey& key);

}  // namespace tarn::vault
