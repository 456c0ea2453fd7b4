#include "vault/paths/tags.h"

#include <algorithm>
#include <utility>

#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/paths/path_walk.h"
#include "vault/records/named_tag.h"

namespace tarn::vault {

namespace {

int Read(VaultHandle& handle, std::u16string_view path, const std::function<int(const EntryRecords&)>& look) {
  return VaultReadRecords(handle, path, LastName::kEntry, look);
}

int Change(VaultHandle& handle, std::u16string_view path, const std::function<int(EntryRecords&)>& change,
           Safe safe = Safe::kNow) {
  return VaultChangeRecords(handle, path, LastName::kEntry, change, safe);
}

int SetAndTouch(EntryRecords& records, std::span<const FileTag> tags) {
  if (int error = VaultSetTags(records, tags)) return error;
  records.Touch(VaultNow(), false);
  return 0;
}

}  // namespace

int VaultSetTags(EntryRecords& records, std::span<const FileTag> tags) {
  for (const FileTag& tag : tags) {
    if (tag.is_deleted && tag.tag < RecordTag::kFirstOfEngine) {
      records.Delete(tag.tag);
      continue;
    }
    if (int error = VaultCheckUserTag(tag.tag, tag.value)) return error;
    if (int error = records.Set(tag.tag, tag.value)) return error;
  }
  return 0;
}

int VaultGetFileTag(VaultHandle& handle, std::u16string_view path, uint16_t tag, void* buffer,
                    uint32_t* size) {
  return Read(handle, path, [&](const EntryRecords& records) {
    const auto value = records.Find(tag);
    if (!value) return int{VaultError::kTagNotFound};
    const uint32_t room = std::exchange(*size, static_cast<uint32_t>(value->size()));
    if (room < value->size()) return int{VaultError::kBufferTooSmall};
    if (buffer != nullptr) std::copy(value->begin(), value->end(), static_cast<uint8_t*>(buffer));
    return 0;
  });
}

int VaultGetFileTagInfo(VaultHandle& handle, std::u16string_view path, uint16_t tag, bool* exists,
                        uint32_t* size) {
  return Read(handle, path, [&](const EntryRecords& records) {
    const auto value = records.Find(tag);
    *exists = value.has_value();
    *size = value ? static_cast<uint32_t>(value->size()) : 0;
    return 0;
  });
}

int VaultSetFileTag(VaultHandle& handle, std::u16string_view path, uint16_t tag, TagBytes value) {
  const FileTag tags[] = {{tag, value}};
  return VaultSetFileTags(handle, path, tags);
}

int VaultSetFileTags(VaultHandle& handle, std::u16string_view path, std::span<const FileTag> tags,
                     Safe safe) {
  return Change(
      handle, path, [&](EntryRecords& records) { return SetAndTouch(records, tags); }, safe);
}

int VaultSetFileTags(VaultHandle& handle, VaultTx& tx, std::u16string_view path,
                     std::span<const FileTag> tags) {
  ResolvedPath found;
  if (int error = VaultResolvePath(handle, tx, path, LastName::kEntry, &found))
    return error == VaultError::kFileAwaited ? int{VaultError::kSharingViolation} : error;
  if (VaultEntryIsOpen(*handle.entries, found.entry)) return VaultError::kSharingViolation;
  EntryRecords records;
  if (int error = EntryRecords::Load(tx, found.entry, &records)) return error;
  if (int error = SetAndTouch(records, tags)) return error;
  return records.Save(tx);
}

int VaultDeleteFileTag(VaultHandle& handle, std::u16string_view path, uint16_t tag) {
  if (tag >= RecordTag::kFirstOfEngine) return VaultError::kInvalidParameter;
  return Change(handle, path, [tag](EntryRecords& records) {
    if (!records.Delete(tag)) return int{VaultError::kTagNotFound};
    records.Touch(VaultNow(), false);
    return 0;
  });
}

int VaultTagIterate(VaultHandle& handle, std::u16string_view path, uint16_t first, uint16_t last,
                    const std::function<int(uint16_t tag, TagBytes value)>& visit) {
  EntryRecords records;
  if (int error = Read(handle, path, [&](const EntryRecords& found) {
        records = found;
        return 0;
      }))
    return error;
  for (const EntryRecords::Record& record : records.List(first, last))
    if (int error = visit(record.tag, record.bytes)) return error;
  return 0;
}

}  // namespace tarn::vault
