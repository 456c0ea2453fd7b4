/*
 * Turns paths into entries and runs reads and changes on what they name. A path is normalized,
 * then walked from the root one component at a time; a link that has to be followed rewrites the
 * path, and the walk starts over. VaultReadRecords and VaultChangeRecords put this together with
 * loading an entry's records and, for changes, saving them. The functions that take a VaultTx work
 * inside a transaction that the caller has begun.
 */
#include "vault/paths/path_walk.h"

#include "vault/base/dates.h"
#include "vault/base/text.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

// Counted over one whole resolution, so links that lead in a circle end too: the 34th fails.
constexpr int kMostLinks = 33;

class PathWalk {
 public:
  PathWalk(VaultHandle& handle, VaultTx& tx, LastName last)
      : table_(*handle.entries), tx_(tx), separator_(handle.options.separator), last_(last) {}

  // Sets `again` when a link leads to another path, which is then in `path`.
  [[nodiscard]] int Follow(std::u16string* path, ResolvedPath* resolved, bool* again) {
    // Each walk begins at the root with a cleared result, so nothing from the path before a link
    // was followed remains. An empty path skips the loop and gives the root itself.
    uint32_t entry = table_.settings.root;
    uint32_t attributes = EntryAttribute::kDirectory;
    *resolved = {};
    for (size_t index = 0; index < path->size();) {
      const size_t start = index;
      const PathComponent component = VaultPathNextComponent(separator_, *path, &index);
      // The attributes are still those of the component before. A stream must come last and belong
      // to neither a folder nor a link.
      if (component.is_stream && (!component.is_last || (attributes & (EntryAttribute::kDirectory |
                                                                       EntryAttribute::kSymbolicLink)) != 0))
        return VaultError::kInvalidName;
      if (!component.is_stream && (attributes & EntryAttribute::kDirectory) == 0)
        return VaultError::kPathNotFound;
      resolved->above.push_back(entry);
      resolved->folder = path->substr(0, start);
      resolved->name = component.name;
      resolved->is_stream = component.is_stream;
      // The last name is not looked up, so it need not exist. The entry stays that of the folder,
      // or of the file when the name is a stream's.
      if (component.is_last && last_ == LastName::kParent) break;

      FoundName found;
      int error = VaultDirLookup(table_, tx_, entry, component.name, &found);
      // Decides which error a missing name gives: in "a/b" a missing "a" is kPathNotFound, in
      // "a:s" it is kFileNotFound. Testing is_last first keeps at() from being asked for the end
      // of the path.
      const bool is_file = component.is_last || path->at(index) == u':';
      if (error == VaultError::kFileNotFound && !is_file) error = VaultError::kPathNotFound;
      if (error != 0) return error;
      entry = found.entry;
      EntryRecords records;
      if (error = EntryRecords::Load(tx_, entry, &records); error != 0) return error;
      attributes = records.Header().attributes;
      const bool is_link = (attributes & EntryAttribute::kSymbolicLink) != 0;
      // With kEntry a link at the end is the result itself; links before the end are followed in
      // any case.
      if (!is_link || (component.is_last && last_ == LastName::kEntry)) continue;
      *again = true;
      return Redirect(entry, resolved->folder, path->substr(index), path);
    }
    resolved->entry = entry;
    return 0;
  }

 private:
  // Puts the link's target in place of the link and keeps what came after it. With the target "x"
  // and the rest "/c", "x/c" is joined to the folder that the link is in. A failed join is
  // reported as kLinkTargetNotFound, whatever its cause.
  [[nodiscard]] int Redirect(uint32_t link, std::u16string_view folder, const std::u16string& rest,
                             std::u16string* path) {
    if (++links_ > kMostLinks) return VaultError::kLinkTargetNotFound;
    std::u16string target;
    if (int error = VaultLinkGetTarget(tx_, link, &target)) return error;
    target += rest;
    const int error = VaultJoinPath(separator_, {.base = folder, .path = target, .stream = {}},
                                    VaultError::kLinkTargetNotFound, path);
    return error != 0 ? int{VaultError::kLinkTargetNotFound} : 0;
  }

  VaultEntryTable& table_;
  VaultTx& tx_;
  const char16_t separator_;
  const LastName last_;
  int links_ = 0;
};

}  // namespace

int VaultResolvePath(VaultHandle& handle, VaultTx& tx, std::u16string_view path, LastName last,
                     ResolvedPath* resolved) {
  std::u16string normal;
  if (int error = VaultNormalizePath(handle.options.separator, &normal, path, VaultError::kInvalidName))
    return error;
  // The root has no parent and no name to create.
  if (normal.empty() && last == LastName::kParent) return VaultError::kNameExists;
  // Without access the root can still be resolved, but nothing below it.
  if (!normal.empty() && !handle.mount->accessible) return VaultError::kInvalidPassword;
  // One walk serves all rounds, as it holds the count of links.
  PathWalk walk(handle, tx, last);
  for (bool again = true; again;) {
    again = false;
    if (int error = walk.Follow(&normal, resolved, &again)) return error;
  }
  return 0;
}

int VaultCreateEntry(VaultHandle& handle, VaultTx& tx, std::u16string_view path, EntryHeader header,
                     uint32_t* entry) {
  ResolvedPath place;
  if (int error = VaultResolvePath(handle, tx, path, LastName::kParent, &place)) return error;
  if (place.is_stream) {
    if ((header.attributes & (EntryAttribute::kDirectory | EntryAttribute::kSymbolicLink)) != 0)
      return VaultError::kInvalidName;
    // Whether an entry is a stream is decided by the path; a caller that sets the attribute for an
    // ordinary name is refused above or below.
    header.attributes |= EntryAttribute::kStream;
  } else if ((header.attributes & EntryAttribute::kStream) != 0) {
    return VaultError::kInvalidParameter;
  }
  return VaultDirCreateEntry(*handle.entries, tx, place.entry, place.name, header, entry);
}

// Checks come first, so a refused deletion changes nothing. An entry that could be marked as
// deleted is not removed but moved to a hidden folder under another name, which frees its old name
// at once.
int VaultDeleteEntry(VaultHandle& handle, VaultTx& tx, uint32_t folder, std::u16string_view name,
                     const DeleteRules& rules) {
  VaultEntryTable& table = *handle.entries;
  FoundName found;
  if (int error = VaultDirLookup(table, tx, folder, name, &found)) return error;
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, found.entry, &records)) return error;
  const bool is_folder = (records.Header().attributes & EntryAttribute::kDirectory) != 0;
  if (!is_folder && rules.only_folders) return VaultError::kNotADirectory;
  if (int error = VaultCheckAwaited(table, found.entry)) return error;
  if (is_folder && records.FindPage(RecordTag::kNameTree) != 0) return VaultError::kDirectoryNotEmpty;
  // First of all: its last user may be closing it.
  const int marked =
      rules.defer ? VaultEntryMarkDeleted(table, tx, found.entry) : int{VaultError::kFileNotFound};
  // kFileNotFound also stands for rules that don't ask to defer; both cases delete directly, by
  // the name as it was found.
  if (marked == VaultError::kFileNotFound) return VaultDirDelete(table, tx, folder, found.name);
  if (marked != 0) return marked;
  uint32_t hidden = 0;
  if (int error = VaultUnlinkFolder(table, tx, true, &hidden)) return error;
  return VaultDirMoveEntry(table, tx, folder, found.name, hidden, VaultUnlinkName(records.Header()));
}

int VaultReadTree(VaultHandle& handle, const TreeWork& work) {
  return handle.is_open ? VaultReadTree(*handle.entries, work) : int{VaultError::kVaultNotOpen};
}

int VaultChangeTree(VaultHandle& handle, const TreeWork& work, Safe safe) {
  return handle.is_open ? VaultChangeTree(*handle.entries, work, safe) : int{VaultError::kVaultNotOpen};
}

int VaultReadRecords(VaultHandle& handle, std::u16string_view path, LastName last,
                     const std::function<int(const EntryRecords&)>& look) {
  return VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath found;
    if (int error = VaultResolvePath(handle, tx, path, last, &found)) return error;
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, found.entry, &records)) return error;
    const int error = look(records);
    // Noted only when the callback succeeded.
    if (error == 0) handle.entries->access_times.Note(found.entry);
    return error;
  });
}

int VaultChangeRecords(VaultHandle& handle, std::u16string_view path, LastName last,
                       const std::function<int(EntryRecords&)>& change, Safe safe) {
  const auto work = [&](VaultTx& tx) {
    ResolvedPath found;
    if (int error = VaultResolvePath(handle, tx, path, last, &found)) return error;
    EntryLock lock;
    // Comes before loading, so that records from before the settling are never saved back. The
    // lock lives until after Save.
    if (int error = VaultEntrySettle(*handle.entries, found.entry, &lock)) return error;
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, found.entry, &records)) return error;
    // On an error the changed copy is dropped unsaved.
    if (int error = change(records)) return error;
    return records.Save(tx);
  };
  return VaultChangeTree(handle, work, safe);
}

}  // namespace tarn::vault
