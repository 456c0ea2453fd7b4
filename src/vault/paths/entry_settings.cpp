#include "vault/paths/entry_settings.h"

#include "vault/base/dates.h"
#include "vault/errors.h"
#include "vault/paths/files.h"
#include "vault/paths/path_walk.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kEnginesAttributes = 0xF003F;
constexpr uint32_t kModeTypes = 0170000;
constexpr uint32_t kMayWrite = 0222;
constexpr uint32_t kOwnerMayWrite = 0200;

struct TimeField {
  uint32_t field;
  uint64_t EntryHeader::*time;
};
constexpr TimeField kTimes[] = {{EntryField::kCreated, &EntryHeader::created},
                                {EntryField::kModified, &EntryHeader::modified},
                                {EntryField::kAccessed, &EntryHeader::accessed},
                                {EntryField::kChanged, &EntryHeader::changed},
                                {EntryField::kFifthTime, &EntryHeader::fifth_time}};

uint32_t Mix(uint32_t kept, uint32_t given, uint32_t kept_bits) {
  return (kept & kept_bits) | (given & ~kept_bits);
}

EntryHeader Merge(const EntryHeader& old, uint32_t fields, const EntryHeader& values) {
  EntryHeader header = old;
  const bool sets_attributes = (fields & EntryField::kAttributes) != 0;
  const bool sets_mode = (fields & EntryField::kMode) != 0;
  if (sets_attributes) header.attributes = Mix(old.attributes, values.attributes, kEnginesAttributes);
  if (sets_mode) header.mode = Mix(old.mode, values.mode, kModeTypes);
  const bool was_read_only = (old.attributes & EntryAttribute::kReadOnly) != 0;
  const bool is_read_only = (header.attributes & EntryAttribute::kReadOnly) != 0;
  if (sets_attributes && !sets_mode && was_read_only != is_read_only)
    header.mode = is_read_only ? header.mode & ~kMayWrite : header.mode | kOwnerMayWrite;
  if (sets_mode && !sets_attributes && (header.mode & kMayWrite) != (old.mode & kMayWrite)) {
    header.attributes &= ~uint32_t{EntryAttribute::kReadOnly};
    if ((header.mode & kMayWrite) == 0) header.attributes |= EntryAttribute::kReadOnly;
  }
  if ((fields & EntryField::kOwner) != 0) header.owner = values.owner;
  if ((fields & EntryField::kGroup) != 0) header.group = values.group;
  for (const TimeField& time : kTimes)
    if ((fields & time.field) != 0) header.*time.time = values.*time.time;
  return header;
}

KeptTimes TimesIn(uint32_t fields) {
  return {.modified = (fields & EntryField::kModified) != 0, .changed = (fields & EntryField::kChanged) != 0};
}

// Runs the work on the file's data, and has it written back even if somebody else has the file open.
int ChangeData(VaultHandle& handle, std::u16string_view path, Password password,
               const std::function<int(VaultStreamHandle&)>& work) {
  StreamOwner stream;
  if (int error = VaultOpenFileEx(handle, path, {.writes = true}, password, &stream)) return error;
  if (int error = work(*stream)) return error;
  if (int error = VaultStreamFlush(*stream)) return error;
  return VaultStreamClose(std::move(stream));
}

bool IsFolder(VaultHandle& handle, std::u16string_view path) {
  bool is_folder = false;
  return VaultFileExists(handle, path, true, EntryAttribute::kDirectory, &is_folder) == 0 && is_folder;
}

}  // namespace

int VaultSetEntryInfo(VaultHandle& handle, std::u16string_view path, uint32_t fields,
                      const EntryHeader& values) {
  return VaultChangeRecords(handle, path, LastName::kTarget, [&](EntryRecords& records) {
    if ((fields & EntryField::kAccessed) != 0) handle.entries->access_times.Forget(records.entry());
    records.SetHeader(Merge(records.Header(), fields, values));
    VaultEntryKeepTimes(*handle.entries, records.entry(), TimesIn(fields));
    return 0;
  });
}

int VaultSetStreamInfo(VaultStreamHandle& stream, uint32_t fields, const EntryHeader& values) {
  int error = VaultStreamFlush(stream);  // also makes a file that was still awaited
  VaultEntryNode& node = VaultStreamEntry(stream);
  if (error == 0)
    error = VaultChangeTree(*node.table, [&](VaultTx& tx) {
      EntryLock lock;
      if (int failed = VaultEntrySettle(*node.table, node.entry, &lock)) return failed;
      EntryRecords records;
      if (int failed = EntryRecords::Load(tx, node.entry, &records)) return failed;
      if ((fields & EntryField::kAccessed) != 0) node.table->access_times.Forget(node.entry);
      records.SetHeader(Merge(records.Header(), fields, values));
      VaultEntryKeepTimes(*node.table, node.entry, TimesIn(fields));
      return records.Save(tx);
    });
  return error == VaultError::kFileClosed ? int{VaultError::kVaultNotOpen} : error;
}

int VaultSetFileCompression(VaultHandle& handle, std::u16string_view path,
                            const CompressionRecord& compression, Password password) {
  CompressionRecord checked = compression;
  if (int error = VaultCheckCompression(handle.compression, &checked)) return error;
  if (IsFolder(handle, path))
    return VaultChangeRecords(handle, path, LastName::kTarget,
                              [&](EntryRecords& records) { return records.SetCompression(checked); });
  return ChangeData(handle, path, password,
                    [&](VaultStreamHandle& stream) { return VaultStreamSetCompression(stream, checked); });
}

int VaultSetFileEncryption(VaultHandle& handle, std::u16string_view path, Password password, uint8_t mode,
                           Password new_password) {
  return ChangeData(handle, path, password, [&](VaultStreamHandle& stream) {
    return VaultStreamSetEncryption(stream, mode, new_password);
  });
}

int VaultSetFileSize(VaultHandle& handle, std::u16string_view path, uint64_t size, Password password) {
  return ChangeData(handle, path, password,
                    [size](VaultStreamHandle& stream) { return VaultStreamSetSize(stream, size); });
}

}  // namespace tarn::vault
