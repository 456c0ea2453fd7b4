// From a path to an entry. For the functions of this folder that take paths.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "vault/entries/directory.h"
#include "vault/handle/handle_state.h"
#include "vault/paths/tags.h"

namespace tarn::vault {

enum class LastName {
  kEntry,   // what has the name, links as they are
  kTarget,  // the same, but links are followed to their end
  kParent,  // only the folder, or the file of a stream; the name may be free
};

struct ResolvedPath {
  uint32_t entry = 0;                // the folder for kParent
  std::u16string name;               // the last one; empty for the root
  std::u16string folder;             // whole path of the folder that the name is in, links followed
  std::vector<uint32_t> above = {};  // the entries on the way there, the root first and the folder last
  bool is_stream = false;
};

// kFileNotFound when the last name does not exist, kPathNotFound when one before it does not.
[[nodiscard]] int VaultResolvePath(VaultHandle& handle, VaultTx& tx, std::u16string_view path, LastName last,
                                   ResolvedPath* resolved);

// Makes an entry at a path, with the attributes that its place gives it.
[[nodiscard]] int VaultCreateEntry(VaultHandle& handle, VaultTx& tx, std::u16string_view path,
                                   EntryHeader header, uint32_t* entry);

struct DeleteRules {
  bool only_folders = false;  // others get kNotADirectory
  bool defer = false;         // an open entry loses its name now and goes with its last user
};
[[nodiscard]] int VaultDeleteEntry(VaultHandle& handle, VaultTx& tx, uint32_t folder,
                                   std::u16string_view name, const DeleteRules& rules);

// Checks that the handle is open, then as in entries/entry_table.h.
[[nodiscard]] int VaultReadTree(VaultHandle& handle, const TreeWork& work);
[[nodiscard]] int VaultChangeTree(VaultHandle& handle, const TreeWork& work, Safe safe = Safe::kNow);

// The records of one entry, for a look.
[[nodiscard]] int VaultReadRecords(VaultHandle& handle, std::u16string_view path, LastName last,
                                   const std::function<int(const EntryRecords&)>& look);

// Changes the records of one entry, once what its open data still holds is written back.
[[nodiscard]] int VaultChangeRecords(VaultHandle& handle, std::u16string_view path, LastName last,
                                     const std::function<int(EntryRecords&)>& change, Safe safe = Safe::kNow);

[[nodiscard]] int VaultSetTags(EntryRecords& records, std::span<const FileTag> tags);

}  // namespace tarn::vault
