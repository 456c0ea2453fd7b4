#include "vault/paths/paths.h"

#include <algorithm>

#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/base/text.h"
#include "vault/errors.h"
#include "vault/paths/path_walk.h"

namespace tarn::vault {

namespace {

struct FileMode {
  enum : uint32_t { kTypes = 0170000, kDirectory = 0040000, kLink = 0120000, kAll = 0777 };
};

// What only the engine sets, and what an entry is.
constexpr uint32_t kNotForFolders = 0xF003D;

EntryHeader MakeHeader(const EntryRights& rights, uint32_t attributes, uint32_t type) {
  const uint32_t mode = rights.mode != 0 ? rights.mode : uint32_t{FileMode::kAll};
  return {.attributes = attributes,
          .mode = (mode & ~uint32_t{FileMode::kTypes}) | type,
          .owner = rights.owner,
          .group = rights.group};
}

EntryHeader MakeFolderHeader(const EntryRights& rights) {
  return MakeHeader(rights, (rights.attributes & ~kNotForFolders) | EntryAttribute::kDirectory,
                    FileMode::kDirectory);
}

int ReadAttributes(VaultTx& tx, uint32_t entry, uint32_t* attributes) {
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, entry, &records)) return error;
  *attributes = records.Header().attributes;
  return 0;
}

int Delete(VaultHandle& handle, std::u16string_view path, const DeleteRules& rules, Safe safe = Safe::kNow) {
  const TreeWork work = [&](VaultTx& tx) {
    if (handle.read_only) return int{VaultError::kReadOnly};
    ResolvedPath place;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kParent, &place)) return error;
    return VaultDeleteEntry(handle, tx, place.entry, place.name, rules);
  };
  return VaultChangeTree(handle, work, safe);
}

int GiveText(const std::u16string& text, char16_t* buffer, uint32_t* size, bool wants_terminator) {
  const size_t room = *size / sizeof(char16_t);
  *size = static_cast<uint32_t>((text.size() + 1) * sizeof(char16_t));
  if (room < text.size() + (wants_terminator ? 1 : 0)) return VaultError::kBufferTooSmall;
  if (buffer == nullptr) return 0;
  std::copy(text.begin(), text.end(), buffer);
  std::fill(buffer + text.size(), buffer + room, u'\0');
  return 0;
}

bool Contains(const std::vector<uint32_t>& entries, uint32_t entry) {
  return std::find(entries.begin(), entries.end(), entry) != entries.end();
}

struct Move {
  ResolvedPath from;
  ResolvedPath to;
  FoundName moved;
};

int CheckMove(const VaultHandle& handle, const Move& move) {
  if (move.from.is_stream != move.to.is_stream) return VaultError::kInvalidParameter;
  const bool stays = move.from.entry == move.to.entry;
  if (move.from.is_stream && !stays && !handle.options.allow_moving_streams)
    return VaultError::kInvalidParameter;
  // Into itself, or below itself.
  return Contains(move.to.above, move.moved.entry) ? int{VaultError::kSharingViolation} : 0;
}

int NoteChange(VaultTx& tx, uint32_t entry) {
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, entry, &records)) return error;
  records.Touch(VaultNow(), false);
  return records.Save(tx);
}

}  // namespace

int VaultFileExists(VaultHandle& handle, std::u16string_view path, bool follow_link, uint32_t attributes,
                    bool* exists, bool* differs) {
  return VaultReadTree(handle, [&](VaultTx& tx) {
    *exists = false;
    if (differs != nullptr) *differs = false;
    ResolvedPath found;
    int error =
        VaultResolvePath(handle, tx, path, follow_link ? LastName::kTarget : LastName::kEntry, &found);
    if (error == VaultError::kFileNotFound) return 0;
    uint32_t has = 0;
    if (error == 0) error = ReadAttributes(tx, found.entry, &has);
    if (error != 0) return error;
    *exists = attributes == 0 || (has & attributes) != 0;
    if (differs != nullptr) *differs = !*exists;
    return 0;
  });
}

int VaultCheckDirectoryEntries(VaultHandle& handle, std::u16string_view path, bool* is_empty) {
  return VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath found;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kTarget, &found)) return error;
    bool has_entries = false;
    if (int error = VaultDirHasEntries(*handle.entries, tx, found.entry, &has_entries)) return error;
    *is_empty = !has_entries;
    return 0;
  });
}

int VaultCreateDirectory(VaultHandle& handle, std::u16string_view path, const EntryRights& rights,
                         std::span<const FileTag> tags, Safe safe) {
  const auto create = [&](VaultTx& tx) {
    uint32_t entry = 0;
    if (int error = VaultCreateEntry(handle, tx, path, MakeFolderHeader(rights), &entry)) return error;
    if (tags.empty()) return 0;
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, entry, &records)) return error;
    if (int error = VaultSetTags(records, tags)) return error;
    return records.Save(tx);
  };
  return VaultChangeTree(handle, create, safe);
}

int VaultAwaitChanges(VaultHandle& handle) {
  return handle.is_open ? VaultAwaitChanges(*handle.entries) : int{VaultError::kVaultNotOpen};
}

int VaultCreateDirectories(VaultHandle& handle, std::u16string_view path, const EntryRights& rights) {
  std::u16string normal;
  const char16_t separator = handle.options.separator;
  if (int error = VaultNormalizePath(separator, &normal, path, VaultError::kInvalidName)) return error;
  return VaultChangeTree(handle, [&](VaultTx& tx) {
    for (size_t end = 0; end < normal.size();) {
      end = std::min(normal.find(separator, end + 1), normal.size());
      const std::u16string_view part = std::u16string_view(normal).substr(0, end);
      ResolvedPath found;
      int error = VaultResolvePath(handle, tx, part, LastName::kTarget, &found);
      uint32_t attributes = EntryAttribute::kDirectory;
      if (error == 0)
        error = ReadAttributes(tx, found.entry, &attributes);
      else if (error == VaultError::kFileNotFound)
        error = VaultCreateEntry(handle, tx, part, MakeFolderHeader(rights), &found.entry);
      if (error != 0) return error;
      if ((attributes & EntryAttribute::kDirectory) == 0) return int{VaultError::kNotADirectory};
    }
    return 0;
  });
}

int VaultDeleteFile(VaultHandle& handle, std::u16string_view path, Safe safe) {
  return Delete(handle, path, {}, safe);
}

int VaultDeleteDirectory(VaultHandle& handle, std::u16string_view path) {
  return Delete(handle, path, {.only_folders = true});
}

int VaultMoveFile(VaultHandle& handle, std::u16string_view path, std::u16string_view new_path, bool replace,
                  bool defer) {
  return VaultChangeTree(handle, [&](VaultTx& tx) {
    VaultEntryTable& table = *handle.entries;
    Move move;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kParent, &move.from)) return error;
    if (int error = VaultResolvePath(handle, tx, new_path, LastName::kParent, &move.to)) return error;
    if (int error = VaultDirLookup(table, tx, move.from.entry, move.from.name, &move.moved)) return error;
    if (int error = CheckMove(handle, move)) return error;
    EntryLock lock;
    if (int error = VaultEntrySettle(table, move.moved.entry, &lock)) return error;
    FoundName old;
    const int taken = VaultDirLookup(table, tx, move.to.entry, move.to.name, &old);
    if (taken != 0 && taken != VaultError::kFileNotFound) return taken;
    // Where the entry has the new name already, but for its case, there is nothing to replace.
    if (taken == 0 && old.entry != move.moved.entry) {
      if (!replace) return int{VaultError::kNameExists};
      if (int error = VaultDeleteEntry(handle, tx, move.to.entry, old.name, {.defer = defer})) return error;
    }
    if (int error =
            VaultDirMoveEntry(table, tx, move.from.entry, move.moved.name, move.to.entry, move.to.name))
      return error;
    return NoteChange(tx, move.moved.entry);
  });
}

int VaultCreateLink(VaultHandle& handle, std::u16string_view path, std::u16string_view target,
                    const EntryRights& rights) {
  if (target.find(u':') != std::u16string_view::npos) return VaultError::kInvalidParameter;
  return VaultChangeTree(handle, [&](VaultTx& tx) {
    uint32_t entry = 0;
    int error = VaultCreateEntry(handle, tx, path,
                                 MakeHeader(rights, EntryAttribute::kSymbolicLink, FileMode::kLink), &entry);
    if (error == VaultError::kNameExists) {
      ResolvedPath found;
      if (error = VaultResolvePath(handle, tx, path, LastName::kEntry, &found); error != 0) return error;
      uint32_t attributes = 0;
      if (error = ReadAttributes(tx, found.entry, &attributes); error != 0) return error;
      if ((attributes & EntryAttribute::kSymbolicLink) == 0) return int{VaultError::kNameExists};
      entry = found.entry;
    }
    return error != 0 ? error : VaultLinkSetTarget(tx, entry, target);
  });
}

int VaultGetLinkTarget(VaultHandle& handle, std::u16string_view path, char16_t* buffer, uint32_t* size) {
  return VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath found;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kEntry, &found)) return error;
    std::u16string target;
    if (int error = VaultLinkGetTarget(tx, found.entry, &target)) return error;
    return GiveText(target, buffer, size, false);
  });
}

int VaultResolveLink(VaultHandle& handle, std::u16string_view path, char16_t* buffer, uint32_t* size) {
  return VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath found;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kEntry, &found)) return error;
    std::u16string target;
    int error = VaultLinkGetTarget(tx, found.entry, &target);
    if (error == VaultError::kNotALink) {
      target = found.name;
      error = 0;
    }
    if (error != 0) return error;
    std::u16string whole;
    if (VaultJoinPath(handle.options.separator, {.base = found.folder, .path = target, .stream = {}},
                      VaultError::kLinkTargetNotFound, &whole) != 0)
      return int{VaultError::kLinkTargetNotFound};
    return GiveText(whole, buffer, size, true);
  });
}

}  // namespace tarn::vault
