// What a storage does with the values that users attach to its files.

#include "vault/base/text.h"
#include "vault/storage/vault_storage.h"

namespace tarn::vault {

int VaultStorage::FileTagExists(std::u16string_view path, uint16_t tag, bool* exists) {
  uint32_t size = 0;
  return Call(VaultGetFileTagInfo, path, tag, exists, &size);
}

int VaultStorage::GetFileTagSize(std::u16string_view path, uint16_t tag, uint32_t* size) {
  return WithVault([&](VaultHandle& vault) {
    bool exists = false;
    uint32_t found = 0;
    if (int error = VaultGetFileTagInfo(vault, path, tag, &exists, &found)) return error;
    if (!exists) return int{VaultError::kTagNotFound};
    *size = found;
    return 0;
  });
}

int VaultStorage::GetFileTag(std::u16string_view path, uint16_t tag, std::vector<uint8_t>* value) {
  return WithVault([&](VaultHandle& vault) {
    std::vector<uint8_t> bytes(64);
    uint32_t size = 0;
    int error = 0;
    do {  // it may grow between two calls
      size = static_cast<uint32_t>(bytes.size());
      error = VaultGetFileTag(vault, path, tag, bytes.data(), &size);
      if (error == 0 || error == VaultError::kBufferTooSmall) bytes.resize(size);
    } while (error == VaultError::kBufferTooSmall);
    if (error == 0) *value = std::move(bytes);
    return error;
  });
}

int VaultStorage::SetFileTag(std::u16string_view path, uint16_t tag, TagBytes value) {
  return Call(VaultSetFileTag, path, tag, value);
}

int VaultStorage::SetFileTags(std::u16string_view path, std::span<const FileTag> tags, Safe safe) {
  return WithVault([&](VaultHandle& vault) { return VaultSetFileTags(vault, path, tags, safe); });
}

TreeWork VaultStorage::TagChange(std::u16string_view path, std::span<const FileTag> tags) {
  return [this, path, tags](VaultTx& tx) { return VaultSetFileTags(*handle_, tx, path, tags); };
}

int VaultStorage::DeleteFileTag(std::u16string_view path, uint16_t tag) {
  return Call(VaultDeleteFileTag, path, tag);
}

int VaultStorage::FileTagExists(std::u16string_view path, std::u16string_view name, bool* exists) {
  TagType type = TagType::kRaw;
  return Call(VaultGetTagType, path, name, exists, &type);
}

int VaultStorage::GetFileTagType(std::u16string_view path, std::u16string_view name, TagType* type) {
  bool exists = false;
  return Call(VaultGetTagType, path, name, &exists, type);
}

int VaultStorage::DeleteFileTag(std::u16string_view path, std::u16string_view name) {
  return Call(VaultDeleteNamedTag, path, name);
}

int VaultStorage::GetFileTagAsBool(std::u16string_view path, std::u16string_view name, bool* value) {
  return Call(VaultGetTagBool, path, name, value);
}

int VaultStorage::GetFileTagAsDateTime(std::u16string_view path, std::u16string_view name, uint64_t* value) {
  return Call(VaultGetTagDateTime, path, name, value);
}

int VaultStorage::GetFileTagAsNumber(std::u16string_view path, std::u16string_view name, int64_t* value) {
  return Call(VaultGetTagNumber, path, name, value);
}

int VaultStorage::GetFileTagAsString(std::u16string_view path, std::u16string_view name,
                                     std::u16string* value) {
  return Call(VaultGetTagString, path, name, value);
}

int VaultStorage::GetFileTagAsAnsiString(std::u16string_view path, std::u16string_view name,
                                         std::u16string* value) {
  std::string text;
  const int error = Call(VaultGetTagAnsiString, path, name, &text);
  if (error == 0) *value = VaultAnsiToWide(text);
  return error;
}

int VaultStorage::SetFileTagAsBool(std::u16string_view path, std::u16string_view name, bool value) {
  return Call(VaultSetTagBool, path, name, value);
}

int VaultStorage::SetFileTagAsDateTime(std::u16string_view path, std::u16string_view name, uint64_t value) {
  return Call(VaultSetTagDateTime, path, name, value);
}

int VaultStorage::SetFileTagAsNumber(std::u16string_view path, std::u16string_view name, int64_t value) {
  return Call(VaultSetTagNumber, path, name, value);
}

int VaultStorage::SetFileTagAsString(std::u16string_view path, std::u16string_view name,
                                     std::u16string_view value) {
  return Call(VaultSetTagString, path, name, value);
}

int VaultStorage::SetFileTagAsAnsiString(std::u16string_view path, std::u16string_view name,
                                         const std::u16string& value) {
  std::string text;
  if (int error = VaultWideToAnsi(value, &text)) return Record(error);
  return Call(VaultSetTagAnsiString, path, name, text);
}

}  // namespace tarn::vault
