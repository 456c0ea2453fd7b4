#include "vault/entries/directory.h"

#include <unordered_set>

#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/names/name_keys.h"

namespace tarn::vault {

namespace {

constexpr std::u16string_view kUnlinkFolder = u":unlink";

// A folder's records and the tree of its names.
struct Folder {
  EntryRecords records;
  VaultTree tree;

  [[nodiscard]] int Load(VaultTx& tx, uint32_t folder) {
    if (int error = EntryRecords::Load(tx, folder, &records)) return error;
    tree = {records.FindPage(RecordTag::kNameTree), records.PageOf(RecordTag::kNameTree)};
    return 0;
  }

  // After its names were changed.
  [[nodiscard]] int Save(VaultTx& tx) {
    if (tree.root == 0)
      records.Delete(RecordTag::kNameTree);
    else if (int error = records.SetPage(RecordTag::kNameTree, tree.root))
      return error;
    records.Touch(VaultNow(), (records.Header().attributes & EntryAttribute::kDirectory) != 0);
    return records.Save(tx);
  }
};

class Names {
 public:
  Names(VaultEntryTable& table, VaultTx& tx)
      : tx_(tx), names_(table.settings.names), name_case_(table.settings.name_case) {}

  TreeOrder Stored(std::u16string_view name) const {
    return VaultNameOrder(tx_, names_, name, name_case_ != NameCase::kIgnored);
  }

  [[nodiscard]] int Find(const VaultTree& tree, std::u16string_view name, TreeKey* key) {
    int error = VaultTreeSearch(tx_, names_, tree, Stored(name), key);
    if (error != VaultError::kFileNotFound || name_case_ != NameCase::kPreferred) return error;
    const TreeOrder any_case = VaultNameOrder(tx_, names_, name, false);
    error = VaultTreeSearch(tx_, names_, tree, any_case, key);
    if (error != VaultError::kFileNotFound || name.size() < names_.inline_units) return error;
    // The exact case of a long name's beginning decides before the rest is looked at, so a search can miss it.
    return FindBeginning(tree, name, any_case, key);
  }

  [[nodiscard]] int GetName(const TreeKey& key, std::u16string* name) {
    return VaultKeyGetName(tx_, names_, key, name);
  }

  [[nodiscard]] int Insert(VaultTree* tree, std::u16string_view name, const TreeKey& key) {
    return VaultTreeInsert(tx_, names_, tree, Stored(name), key.bytes);
  }

  [[nodiscard]] int Remove(VaultTree* tree, std::u16string_view name, TreeKey* removed) {
    TreeKey key;
    if (int error = Find(*tree, name, &key)) return error;
    std::u16string stored;
    if (int error = GetName(key, &stored)) return error;
    return VaultTreeDelete(tx_, names_, tree, Stored(stored), removed);
  }

 private:
  [[nodiscard]] int FindBeginning(const VaultTree& tree, std::u16string_view name, const TreeOrder& any_case,
                                  TreeKey* found) {
    bool is_found = false;
    auto compare = [&](const TreeKey& key, bool* stop) {
      int order = 0;
      if (int error = any_case(key.bytes.data(), key.node, &order)) return error;
      if (order != 0) return 0;
      *found = key;
      *stop = is_found = true;
      return 0;
    };
    if (int error = VaultTreeWalk(tx_, names_, tree, VaultPrefixOrder(names_, name), compare)) return error;
    return is_found ? 0 : int{VaultError::kFileNotFound};
  }

  VaultTx& tx_;
  const VaultTreeDescriptor& names_;
  const NameCase name_case_;
};

struct Below {
  std::vector<uint32_t> entries;  // the first one and everything below it
  std::vector<TreeKey> keys;      // that name them
};

// A crafted container may name an entry twice, or a folder below itself.
int ListBelow(VaultEntryTable& table, VaultTx& tx, uint32_t entry, Below* below) {
  std::unordered_set<uint32_t> seen{entry};
  below->entries.push_back(entry);
  for (size_t i = 0; i < below->entries.size(); ++i) {
    Folder folder;
    if (int error = VaultCheckAwaited(table, below->entries[i])) return error;
    if (int error = folder.Load(tx, below->entries[i])) return error;
    auto add = [&](const TreeKey& key, bool*) {
      if (!seen.insert(key.entry()).second) return int{VaultError::kCorrupted};
      below->entries.push_back(key.entry());
      below->keys.push_back(key);
      return 0;
    };
    if (int error = VaultTreeWalk(tx, table.settings.names, folder.tree, nullptr, add)) return error;
  }
  return 0;
}

int FreeTargetChain(VaultTx& tx, const EntryRecords& records) {
  PageChain chain{.type = PageType::kValueChain,
                  .owner = records.PageOf(RecordTag::kTargetChain),
                  .first = records.FindPage(RecordTag::kTargetChain)};
  return VaultChainFree(tx, &chain);
}

// Frees all pages of an entry that has no name any more.
int Destroy(VaultEntryTable& table, VaultTx& tx, uint32_t entry) {
  table.access_times.Forget(entry);
  Folder folder;
  if (int error = folder.Load(tx, entry)) return error;
  if (int error = VaultTreeRelease(tx, table.settings.names, &folder.tree)) return error;
  const uint32_t data = folder.records.FindPage(RecordTag::kDataRoot);
  if (data != 0 && table.settings.free_data)
    if (int error = table.settings.free_data(tx, data, folder.records.Size())) return error;
  if (int error = FreeTargetChain(tx, folder.records)) return error;
  PageChain records{.type = PageType::kRecords, .first = entry};
  return VaultChainFree(tx, &records);
}

bool IsName(std::u16string_view name) {
  return !name.empty() && name.find(u'\0') == std::u16string_view::npos;
}

// What a folder hands down, and that it does.
int Inherit(VaultTx& tx, const EntryRecords& folder, uint32_t entry) {
  const auto inherited = folder.List(RecordTag::kFirstInherited, RecordTag::kLastInherited);
  if (inherited.empty()) return 0;
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, entry, &records)) return error;
  for (const EntryRecords::Record& record : inherited)
    if (int error = records.Set(record.tag, record.bytes)) return error;
  EntryHeader header = records.Header();
  header.attributes |= folder.Header().attributes & EntryAttribute::kCompressed;
  records.SetHeader(header);
  return records.Save(tx);
}

}  // namespace

int VaultDirLookup(VaultEntryTable& table, VaultTx& tx, uint32_t folder, std::u16string_view name,
                   FoundName* found) {
  if (int error = VaultCheckAwaited(table, folder, name)) return error;
  Folder place;
  if (int error = place.Load(tx, folder)) return error;
  Names names(table, tx);
  TreeKey key;
  if (int error = names.Find(place.tree, name, &key)) return error;
  found->entry = key.entry();
  return names.GetName(key, &found->name);
}

int VaultDirList(VaultEntryTable& table, VaultTx& tx, uint32_t folder, std::u16string_view place,
                 const NameVisitor& visit, bool or_at, AwaitedNames awaited) {
  if (awaited == AwaitedNames::kMadeFirst)
    if (int error = VaultCheckAwaited(table, folder)) return error;
  Folder from;
  if (int error = from.Load(tx, folder)) return error;
  std::u16string name;
  const auto visit_key = [&](const uint8_t* key, uint32_t node, bool* stop) {
    if (int error = VaultKeyGetName(tx, table.settings.names, key, node, &name)) return error;
    if (folder == table.settings.root && name == kUnlinkFolder) return 0;
    return visit(LoadLittle<uint32_t>(key + KeyOffset::kEntry), name, stop);
  };
  return VaultTreeList(tx, table.settings.names, from.tree, Names(table, tx).Stored(place), !or_at,
                       visit_key);
}

int VaultDirCreateEntry(VaultEntryTable& table, VaultTx& tx, uint32_t folder, std::u16string_view name,
                        const EntryHeader& header, uint32_t* entry) {
  if (int error = VaultCheckAwaited(table, folder, name)) return error;
  if (!IsName(name)) return VaultError::kInvalidName;
  Folder place;
  if (int error = place.Load(tx, folder)) return error;
  Names names(table, tx);
  TreeKey key;
  const int found = names.Find(place.tree, name, &key);
  if (found != VaultError::kFileNotFound) return found != 0 ? found : int{VaultError::kNameExists};
  if (int error = VaultEntryCreate(tx, header, PageType::kRecords, entry)) return error;
  if (int error = VaultKeyFromName(tx, table.settings.names, name, *entry, &key)) return error;
  if (int error = names.Insert(&place.tree, name, key)) return error;
  if (int error = Inherit(tx, place.records, *entry)) return error;
  return place.Save(tx);
}

int VaultDirMoveEntry(VaultEntryTable& table, VaultTx& tx, uint32_t folder, std::u16string_view name,
                      uint32_t new_folder, std::u16string_view new_name) {
  if (int error = VaultCheckAwaited(table, new_folder, new_name)) return error;
  if (!IsName(new_name)) return VaultError::kInvalidName;
  Folder from;
  if (int error = from.Load(tx, folder)) return error;
  Names names(table, tx);
  TreeKey key;
  if (int error = names.Remove(&from.tree, name, &key)) return error;
  if (int error = from.Save(tx)) return error;
  Folder to;
  if (int error = to.Load(tx, new_folder)) return error;
  TreeKey other;
  const int found = names.Find(to.tree, new_name, &other);
  if (found != VaultError::kFileNotFound) return found != 0 ? found : int{VaultError::kNameExists};
  if (int error = VaultKeySetName(tx, table.settings.names, new_name, &key)) return error;
  if (int error = names.Insert(&to.tree, new_name, key)) return error;
  return to.Save(tx);
}

int VaultDirDelete(VaultEntryTable& table, VaultTx& tx, uint32_t folder, std::u16string_view name) {
  Folder place;
  if (int error = place.Load(tx, folder)) return error;
  TreeKey key;
  if (int error = Names(table, tx).Remove(&place.tree, name, &key)) return error;
  Below below;
  if (int error = ListBelow(table, tx, key.entry(), &below)) return error;
  for (uint32_t entry : below.entries)
    if (VaultEntryIsOpen(table, entry)) return VaultError::kSharingViolation;
  if (int error = VaultKeyFreeName(tx, key)) return error;
  for (const TreeKey& other : below.keys)
    if (int error = VaultKeyFreeName(tx, other)) return error;
  for (uint32_t entry : below.entries)
    if (int error = Destroy(table, tx, entry)) return error;
  return place.Save(tx);
}

int VaultDirHasEntries(VaultEntryTable& table, VaultTx& tx, uint32_t folder, bool* has_entries) {
  *has_entries = false;
  return VaultDirList(table, tx, folder, {}, [has_entries](uint32_t, const std::u16string&, bool* stop) {
    *has_entries = *stop = true;
    return 0;
  });
}

int VaultDirTreeInUse(VaultEntryTable& table, VaultTx& tx, uint32_t entry, bool* in_use) {
  Below below;
  if (int error = ListBelow(table, tx, entry, &below)) return error;
  *in_use = false;
  for (uint32_t number : below.entries) *in_use |= VaultEntryIsOpen(table, number);
  return 0;
}

int VaultEntryCountPages(VaultEntryTable& table, VaultTx& tx, uint32_t entry, uint32_t* pages) {
  Folder folder;
  if (int error = folder.Load(tx, entry)) return error;
  std::vector<uint32_t> found;
  if (int error = VaultTreeListNodes(tx, table.settings.names, folder.tree, &found)) return error;
  std::vector<uint8_t> bytes;
  auto add_chain = [&](const TreeKey& key, bool*) {
    const PageChain chain{.type = PageType::kNameChain, .owner = key.node, .first = key.chain()};
    return VaultChainRead(tx, chain, &bytes, &found);
  };
  if (int error = VaultTreeWalk(tx, table.settings.names, folder.tree, nullptr, add_chain)) return error;
  const PageChain target{.type = PageType::kValueChain,
                         .owner = folder.records.PageOf(RecordTag::kTargetChain),
                         .first = folder.records.FindPage(RecordTag::kTargetChain)};
  if (int error = VaultChainRead(tx, target, &bytes, &found)) return error;
  *pages = static_cast<uint32_t>(folder.records.Pages().size() + found.size());
  return 0;
}

int VaultUnlinkFolder(VaultEntryTable& table, VaultTx& tx, bool create, uint32_t* folder) {
  FoundName found;
  const int error = VaultDirLookup(table, tx, table.settings.root, kUnlinkFolder, &found);
  if (error != 0 && error != VaultError::kFileNotFound) return error;
  *folder = found.entry;
  if (error == 0 || !create) return 0;
  return VaultDirCreateEntry(table, tx, table.settings.root, kUnlinkFolder,
                             {.attributes = EntryAttribute::kDirectory, .mode = 040777}, folder);
}

std::u16string VaultUnlinkName(const EntryHeader& header) {
  constexpr char16_t kDigits[] = u"0123456789abcdef";
  std::u16string name;
  for (uint32_t rest = header.id; rest != 0; rest >>= 4) name.insert(name.begin(), kDigits[rest & 15]);
  return name;
}

int VaultPurgeUnlinked(VaultEntryTable& table) {
  return VaultChangeTree(table, [&table](VaultTx& tx) {
    uint32_t folder = 0;
    if (int error = VaultUnlinkFolder(table, tx, false, &folder)) return error;
    return folder == 0 ? 0 : VaultDirDelete(table, tx, table.settings.root, kUnlinkFolder);
  });
}

int VaultLinkSetTarget(VaultTx& tx, uint32_t entry, std::u16string_view target) {
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, entry, &records)) return error;
  std::vector<uint8_t> bytes(2 * (target.size() + 1));
  for (size_t i = 0; i < target.size(); ++i)
    StoreLittle(bytes.data() + 2 * i, static_cast<uint16_t>(target[i]));
  if (records.Fits(bytes.size(), RecordTag::kInlineTarget, RecordTag::kTargetChain)) {
    if (int error = FreeTargetChain(tx, records)) return error;
    records.Delete(RecordTag::kTargetChain);
    if (int error = records.Set(RecordTag::kInlineTarget, bytes)) return error;
  } else {
    records.Delete(RecordTag::kInlineTarget);
    PageChain chain{.type = PageType::kValueChain,
                    .owner = records.PageOf(RecordTag::kTargetChain),
                    .first = records.FindPage(RecordTag::kTargetChain)};
    if (int error = VaultChainWrite(tx, &chain, bytes)) return error;
    if (int error = records.SetPage(RecordTag::kTargetChain, chain.first)) return error;
  }
  records.Touch(VaultNow(), false);
  return records.Save(tx);
}

int VaultLinkGetTarget(VaultTx& tx, uint32_t entry, std::u16string* target) {
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, entry, &records)) return error;
  if ((records.Header().attributes & EntryAttribute::kSymbolicLink) == 0) return VaultError::kNotALink;
  std::vector<uint8_t> bytes;
  if (const auto stored = records.Find(RecordTag::kInlineTarget)) {
    bytes.assign(stored->begin(), stored->end());
  } else {
    const PageChain chain{.type = PageType::kValueChain,
                          .owner = records.PageOf(RecordTag::kTargetChain),
                          .first = records.FindPage(RecordTag::kTargetChain)};
    if (int error = VaultChainRead(tx, chain, &bytes)) return error;
  }
  if (bytes.size() < 2) return VaultError::kNotALink;
  target->resize(bytes.size() / 2 - 1);
  for (size_t i = 0; i < target->size(); ++i) (*target)[i] = LoadLittle<uint16_t>(bytes.data() + 2 * i);
  return 0;
}

}  // namespace tarn::vault
