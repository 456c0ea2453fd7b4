#include "vault/paths/files.h"

#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/paths/path_walk.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kNotAFile = EntryAttribute::kDirectory | EntryAttribute::kSymbolicLink;
constexpr uint32_t kEncoded = EntryAttribute::kCompressed | EntryAttribute::kEncrypted;

struct FileMode {
  enum : uint32_t { kTypes = 0170000, kPipe = 0010000, kRegular = 0100000, kSocket = 0140000, kAll = 0777 };
};

uint32_t ModeOf(uint32_t wanted) {
  if (wanted == 0) wanted = FileMode::kAll;
  const uint32_t type = wanted & FileMode::kTypes;
  if (type == FileMode::kPipe || type == FileMode::kRegular || type == FileMode::kSocket) return wanted;
  return (wanted & ~uint32_t{FileMode::kTypes}) | FileMode::kRegular;
}

int CheckAttributes(const FileRequest& file) {
  const uint32_t attributes = file.entry.attributes;
  const bool is_wrong = (attributes & kNotAFile) != 0 ||
                        ((attributes & EntryAttribute::kEncrypted) != 0 && file.encryption == 0) ||
                        ((attributes & EntryAttribute::kCompressed) != 0 && file.compression.method == 0);
  return is_wrong ? int{VaultError::kInvalidParameter} : 0;
}

// Makes room for a new file. `attributes` takes over what the old one was.
int RemoveOld(VaultHandle& handle, VaultTx& tx, std::u16string_view path, const FileRequest& file,
              uint32_t* attributes) {
  ResolvedPath place;
  if (int error = VaultResolvePath(handle, tx, path, LastName::kParent, &place)) return error;
  FoundName found;
  const int error = VaultDirLookup(*handle.entries, tx, place.entry, place.name, &found);
  if (error != 0) return error == VaultError::kFileNotFound ? 0 : error;
  EntryRecords records;
  if (int failed = EntryRecords::Load(tx, found.entry, &records)) return failed;
  const uint32_t old = records.Header().attributes;
  if (!file.overwrite || (old & kNotAFile) != 0) return VaultError::kNameExists;
  *attributes |= old & ~(kEncoded | EntryAttribute::kStream);
  return VaultDeleteEntry(handle, tx, place.entry, found.name, {});
}

// How the data of a new file will be written.
int SetCoding(VaultHandle& handle, VaultTx& tx, uint32_t entry, const FileRequest& file) {
  if (file.encryption == 0 && file.compression.method == 0) return 0;
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, entry, &records)) return error;
  FileData data(DataSettings(handle));
  if (int error = data.Load(records)) return error;
  if (file.encryption != 0)
    if (int error = data.SetEncryption(tx, file.encryption, file.password)) return error;
  if (file.compression.method != 0)
    if (int error = data.SetCompression(tx, file.compression)) return error;
  if (int error = data.Settle(tx, records)) return error;
  if (int error = data.Store(&records)) return error;
  return records.Save(tx);
}

int TouchFile(VaultTx& tx, uint32_t file) {
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, file, &records)) return error;
  records.Touch(VaultNow(), true);
  return records.Save(tx);
}

// The entry, and for a stream the file that it belongs to.
void TakeReferences(VaultHandle& handle, const ResolvedPath& place, uint32_t entry, StreamRequest* request) {
  request->entry = VaultEntryOpenNode(*handle.entries, entry);
  if (place.is_stream) request->file = VaultEntryOpenNode(*handle.entries, place.above.back());
}

// What the container's user has set for files without a password of their own.
struct DefaultEncryption {
  explicit DefaultEncryption(VaultHandle& handle) {
    std::lock_guard lock(handle.key_lock);
    chosen.Set(handle.file_encryption.mode, handle.file_encryption.opens, handle.file_encryption.encrypts);
  }
  FileEncryptionDefaults chosen;
};

// A file that will only have plain data, in a folder that hands nothing down, can wait for it.
int AwaitFile(VaultHandle& handle, std::u16string_view path, const FileRequest& file,
              const EntryHeader& header, StreamRequest* request) {
  if (!file.made_at_flush || file.encryption != 0 || file.compression.method != 0 || handle.read_only)
    return 0;
  const auto await = [&](VaultTx& tx) {  // alone, as two may want the same name
    ResolvedPath place;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kParent, &place)) return error;
    if (place.is_stream) return 0;
    FoundName found;
    const int error = VaultDirLookup(*handle.entries, tx, place.entry, place.name, &found);
    if (error != VaultError::kFileNotFound) return error;
    EntryRecords folder;
    if (int failed = EntryRecords::Load(tx, place.entry, &folder)) return failed;
    if (!folder.List(RecordTag::kFirstInherited, RecordTag::kLastInherited).empty()) return 0;
    request->entry = VaultEntryAwait(*handle.entries, {place.entry, place.name, header});
    if (request->entry)
      request->entry->data = std::make_unique<OpenFile>(*request->entry, DataSettings(handle), true);
    return 0;
  };
  return VaultChangeTree(handle, await, Safe::kLater);  // nothing changes on the disk
}

struct Exchanged {
  uint32_t entry = 0;
  EntryRecords records;
  EntryLock lock;
};

int LoadForExchange(VaultHandle& handle, VaultTx& tx, std::u16string_view path, Password password,
                    Exchanged* file) {
  ResolvedPath place;
  if (int error = VaultResolvePath(handle, tx, path, LastName::kTarget, &place)) return error;
  file->entry = place.entry;
  if (VaultEntryIsOpen(*handle.entries, place.entry)) return VaultError::kSharingViolation;
  if (int error = EntryRecords::Load(tx, place.entry, &file->records)) return error;
  if ((file->records.Header().attributes & kNotAFile) != 0) return VaultError::kFileNotFound;
  FileData data(DataSettings(handle));
  if (int error = data.Load(file->records)) return error;
  return password.empty() || !data.NeedsKey() ? 0 : data.Unlock(password);
}

// All that says where the data is and how to read it.
int TakeData(const EntryRecords& from, EntryRecords* to) {
  for (uint16_t tag : {RecordTag::kInlineData, RecordTag::kDataRoot}) {
    to->Delete(tag);
    if (const auto bytes = from.Find(tag))
      if (int error = to->Set(tag, *bytes)) return error;
  }
  if (int error = to->SetSize(from.Size())) return error;  // names the seed that the data is encrypted with
  if (int error = to->SetEncryption(from.Encryption())) return error;
  return to->SetCompression(from.Compression());
}

}  // namespace

int VaultOpenFileByPath(VaultHandle& handle, std::u16string_view path, const FileRequest& wanted,
                        StreamOwner* stream) {
  if (int error = CheckAttributes(wanted)) return error;
  const DefaultEncryption usual(handle);
  FileRequest file = wanted;
  if (file.encryption == 0 && file.password.empty()) {
    file.encryption = usual.chosen.mode;
    file.password = usual.chosen.encrypts;
  }
  StreamRequest request{
      .settings = {}, .rights = file.rights, .password = file.password, .name = std::u16string(path)};
  const EntryHeader wanted_header{.attributes = (file.entry.attributes & ~kEncoded) | EntryAttribute::kFile,
                                  .mode = ModeOf(file.entry.mode),
                                  .owner = file.entry.owner,
                                  .group = file.entry.group};
  if (int error = AwaitFile(handle, path, file, wanted_header, &request)) return error;
  if (request.entry) {
    request.settings = DataSettings(handle);
    return VaultStreamCreate(std::move(request), stream);
  }
  const auto make = [&](VaultTx& tx) {
    EntryHeader header = wanted_header;
    if (int error = RemoveOld(handle, tx, path, file, &header.attributes)) return error;
    uint32_t entry = 0;
    if (int error = VaultCreateEntry(handle, tx, path, header, &entry)) return error;
    if (int error = SetCoding(handle, tx, entry, file)) return error;
    ResolvedPath place;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kEntry, &place)) return error;
    if (place.is_stream)
      if (int error = TouchFile(tx, place.above.back())) return error;
    TakeReferences(handle, place, entry, &request);
    return 0;
  };
  if (int error = VaultChangeTree(handle, make, file.made_at_flush ? Safe::kLater : Safe::kNow)) return error;
  request.settings = DataSettings(handle);
  return VaultStreamCreate(std::move(request), stream);
}

int VaultOpenFileEx(VaultHandle& handle, std::u16string_view path, const StreamRights& rights,
                    Password password, StreamOwner* stream) {
  const DefaultEncryption usual(handle);
  StreamRequest request{.settings = {},
                        .rights = rights,
                        .password = password,
                        .other_password = usual.chosen.opens,
                        .name = std::u16string(path)};
  bool changes_file = false;
  const int found = VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath place;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kTarget, &place)) return error;
    EntryRecords records;
    if (int error = EntryRecords::Load(tx, place.entry, &records)) return error;
    if ((records.Header().attributes & kNotAFile) != 0) return int{VaultError::kFileNotFound};
    changes_file = place.is_stream && rights.writes && !handle.read_only;
    TakeReferences(handle, place, place.entry, &request);
    return 0;
  });
  if (found != 0) return found;
  if (changes_file)
    if (int error = VaultChangeTree(handle, [&](VaultTx& tx) { return TouchFile(tx, request.file->entry); }))
      return error;
  request.settings = DataSettings(handle);
  return VaultStreamCreate(std::move(request), stream);
}

int VaultOpenRootData(VaultHandle& handle, StreamOwner* stream) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  StreamRequest request{.settings = DataSettings(handle),
                        .rights = {.writes = true, .shares_reading = false, .shares_writing = false}};
  request.settings.journals_data = request.settings.plain = true;
  request.entry = VaultEntryOpenNode(*handle.entries, handle.entries->settings.root);
  return VaultStreamCreate(std::move(request), stream);
}

int VaultExchangeFileData(VaultHandle& handle, std::u16string_view first, Password first_password,
                          std::u16string_view second, Password second_password) {
  return VaultChangeTree(handle, [&](VaultTx& tx) {
    Exchanged one;
    Exchanged other;
    if (int error = LoadForExchange(handle, tx, first, first_password, &one)) return error;
    if (int error = LoadForExchange(handle, tx, second, second_password, &other)) return error;
    const uint32_t kinds = one.records.Header().attributes ^ other.records.Header().attributes;
    if (one.entry == other.entry || (kinds & EntryAttribute::kStream) != 0)
      return int{VaultError::kInvalidParameter};
    const EntryRecords before = one.records;
    if (int error = TakeData(other.records, &one.records)) return error;
    if (int error = TakeData(before, &other.records)) return error;
    const uint64_t now = VaultNow();
    for (EntryRecords* records : {&one.records, &other.records}) {
      records->Touch(now, true);
      if (int error = records->Save(tx)) return error;
    }
    return 0;
  });
}

}  // namespace tarn::vault
