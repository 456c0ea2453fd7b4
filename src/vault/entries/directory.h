// The names in one folder, and the entries behind them. A file can have names of its own: its alternate streams.
//
// Reading wants the tree lock, changing wants it alone; folders are given by their entry, names without separators.
#pragma once

#include <string>
#include <string_view>

#include "vault/entries/entry_table.h"

namespace tarn::vault {

struct FoundName {
  uint32_t entry = 0;
  std::u16string name;  // as it is stored
};

// kFileNotFound when there is no such name.
[[nodiscard]] int VaultDirLookup(VaultEntryTable& table, VaultTx& tx, uint32_t folder,
                                 std::u16string_view name, FoundName* found);

// Visits the names that follow a place in the order of the folder, from the one that is there on if `or_at`, until the
// visitor sets `stop`. Begin with the empty name. Passes over what waits hidden for its removal, and over awaited files if
// they can't be made.
enum class AwaitedNames { kMadeFirst, kPassedOver };
using NameVisitor = std::function<int(uint32_t entry, const std::u16string& name, bool* stop)>;
[[nodiscard]] int VaultDirList(VaultEntryTable& table, VaultTx& tx, uint32_t folder,
                               std::u16string_view place, const NameVisitor& visit, bool or_at = false,
                               AwaitedNames awaited = AwaitedNames::kMadeFirst);

// Makes an entry and takes over what the folder hands down to it; kNameExists when the name is taken.
[[nodiscard]] int VaultDirCreateEntry(VaultEntryTable& table, VaultTx& tx, uint32_t folder,
                                      std::u16string_view name, const EntryHeader& header, uint32_t* entry);

// Gives an entry that has a name another one, in the same folder or elsewhere.
[[nodiscard]] int VaultDirMoveEntry(VaultEntryTable& table, VaultTx& tx, uint32_t folder,
                                    std::u16string_view name, uint32_t new_folder,
                                    std::u16string_view new_name);

// Takes the name away and the entry with all that is below it. kSharingViolation when somebody has one of them open.
[[nodiscard]] int VaultDirDelete(VaultEntryTable& table, VaultTx& tx, uint32_t folder,
                                 std::u16string_view name);

// What waits hidden for its removal doesn't count.
[[nodiscard]] int VaultDirHasEntries(VaultEntryTable& table, VaultTx& tx, uint32_t folder, bool* has_entries);

// Whether somebody has the entry open, or something below it.
[[nodiscard]] int VaultDirTreeInUse(VaultEntryTable& table, VaultTx& tx, uint32_t entry, bool* in_use);

// All pages of the entry's records, names and targets, without its data.
[[nodiscard]] int VaultEntryCountPages(VaultEntryTable& table, VaultTx& tx, uint32_t entry, uint32_t* pages);

// Where entries wait that were deleted while they were open. No path leads there. `folder` is 0 when nobody needed
// it yet and it shall not be made.
[[nodiscard]] int VaultUnlinkFolder(VaultEntryTable& table, VaultTx& tx, bool create, uint32_t* folder);
std::u16string VaultUnlinkName(const EntryHeader& header);

// Removes what a crash or a close left there.
[[nodiscard]] int VaultPurgeUnlinked(VaultEntryTable& table);

// A link's target. kNotALink for other entries.
[[nodiscard]] int VaultLinkSetTarget(VaultTx& tx, uint32_t entry, std::u16string_view target);
[[nodiscard]] int VaultLinkGetTarget(VaultTx& tx, uint32_t entry, std::u16string* target);

}  // namespace tarn::vault
