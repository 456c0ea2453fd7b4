// What a storage does with the files in its container.

#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/base/text.h"
#include "vault/handle/compaction.h"
#include "vault/paths/paths.h"
#include "vault/storage/vault_storage.h"
#include "vault/upkeep/keys.h"

namespace tarn::vault {

namespace {

// What FindFirst looks up unless the caller says otherwise.
constexpr uint32_t kUsualFlags = FindFlag::kName | FindFlag::kFullPath | FindFlag::kAttributes |
                                 FindFlag::kSizes | FindFlag::kTimes | FindFlag::kLinkTarget;

int TellEnd(int error, bool* found) {
  *found = error == 0;
  return error == VaultError::kNoMoreFiles ? 0 : error;
}

}  // namespace

int VaultStorage::MakeStream(int error, StreamOwner handle, bool reads, bool writes,
                             std::unique_ptr<VaultStream>* stream) {
  if (error == 0) *stream = std::make_unique<VaultStream>(streams_, std::move(handle), reads, writes);
  return Record(error);
}

int VaultStorage::FileExists(std::u16string_view path, bool* exists) {
  return WithVault([&](VaultHandle& vault) { return VaultFileExists(vault, path, true, 0, exists); });
}

int VaultStorage::OpenFile(std::u16string_view path, const FileOpening& opening,
                           std::unique_ptr<VaultStream>* stream) {
  bool exists = false;
  if (int error = FileExists(path, &exists)) return error;
  if (exists && opening.mode == StorageMode::kCreateNew) return Record(VaultError::kNameExists);
  if (!exists && opening.mode == StorageMode::kOpenExisting) return Record(VaultError::kFileNotFound);
  const StreamRights rights{.reads = opening.reads, .writes = opening.writes};
  const Password password = BytesOf(opening.password);
  StreamOwner handle;
  const bool is_new = !exists || opening.mode == StorageMode::kCreateAlways;
  const int error = is_new ? VaultOpenFileByPath(*handle_, path,
                                                 {.rights = rights,
                                                  .overwrite = opening.mode == StorageMode::kCreateAlways,
                                                  .encryption = opening.encryption,
                                                  .password = password,
                                                  .compression = opening.compression,
                                                  .made_at_flush = true},
                                                 &handle)
                           : VaultOpenFileEx(*handle_, path, rights, password, &handle);
  return MakeStream(error, std::move(handle), opening.reads, opening.writes && !settings_.read_only, stream);
}

int VaultStorage::OpenRootData(std::unique_ptr<VaultStream>* stream) {
  StreamOwner handle;
  const int error = WithVault([&](VaultHandle& vault) { return VaultOpenRootData(vault, &handle); });
  return MakeStream(error, std::move(handle), true, !settings_.read_only, stream);
}

int VaultStorage::Compact(bool* is_done) {
  return WithVault([&](VaultHandle& vault) { return VaultCompact(vault, is_done, hooks_.Progress()); });
}

int VaultStorage::SetSize(uint64_t bytes) {
  return WithVault([&](VaultHandle& vault) { return VaultSetSize(vault, bytes, hooks_.Progress()); });
}

int VaultStorage::QuerySpace(bool may_grow, VaultSpace* space) {
  return Call(VaultQuerySpace, may_grow ? RoomToGrow::kIfEnabled : RoomToGrow::kIgnored, space);
}

int VaultStorage::FinishCommits() {
  return Call(VaultFinishCommits);
}

int VaultStorage::AwaitChanges() {
  return Call(VaultAwaitChanges);
}

int VaultStorage::GetFailure() {
  return Call(VaultGetFailure);
}

int VaultStorage::GetModulePath(std::u16string* path) {
  return WithVault([path](VaultHandle&) { return VaultOsModuleFileName(path); });
}

int VaultStorage::FileMatchesMask(std::u16string_view mask, std::u16string_view name, bool exact_case,
                                  bool* matches) {
  *matches = VaultMatchMask(name, mask, exact_case);
  return 0;
}

int VaultStorage::CreateDirectory(std::u16string_view path, bool with_parents) {
  return WithVault([&](VaultHandle& vault) {
    return with_parents ? VaultCreateDirectories(vault, path, {}) : VaultCreateDirectory(vault, path, {});
  });
}

int VaultStorage::CreateLink(std::u16string_view path, std::u16string_view target) {
  return WithVault([&](VaultHandle& vault) { return VaultCreateLink(vault, path, target, {}); });
}

int VaultStorage::DeleteFile(std::u16string_view path, Safe safe) {
  return Call(VaultDeleteFile, path, safe);
}

int VaultStorage::MoveFile(std::u16string_view path, std::u16string_view new_path, bool replace) {
  return Call(VaultMoveFile, path, new_path, replace, false);
}

int VaultStorage::CheckDirectoryEntries(std::u16string_view path, bool* is_empty) {
  return Call(VaultCheckDirectoryEntries, path, is_empty);
}

int VaultStorage::GetLinkTarget(std::u16string_view path, bool resolve, std::u16string* target) {
  return WithVault([&](VaultHandle& vault) {
    std::u16string text(128, u'\0');
    for (;;) {
      uint32_t size = static_cast<uint32_t>(text.size() * sizeof(char16_t));
      const int error = resolve ? VaultResolveLink(vault, path, text.data(), &size)
                                : VaultGetLinkTarget(vault, path, text.data(), &size);
      const size_t units = size / sizeof(char16_t);
      if (error == 0) {
        text.resize(units - 1);
        *target = std::move(text);
      }
      if (error != VaultError::kBufferTooSmall || units <= text.size()) return error;
      text.resize(units);
    }
  });
}

int VaultStorage::ImportFolder(std::u16string_view disk_folder, std::u16string_view folder, FolderCopy copy) {
  hooks_.Install(&copy);
  return WithVault([&](VaultHandle& vault) { return VaultImportFolder(vault, disk_folder, folder, copy); });
}

int VaultStorage::ExportFolder(std::u16string_view folder, std::u16string_view disk_folder, FolderCopy copy) {
  hooks_.Install(&copy);
  return WithVault([&](VaultHandle& vault) { return VaultExportFolder(vault, folder, disk_folder, copy); });
}

int VaultStorage::FindFirst(std::u16string_view mask, uint32_t attributes, uint32_t flags,
                            VaultFindState* state, bool* found) {
  return WithVault([&](VaultHandle& vault) {
    return TellEnd(VaultFindFirst(vault, mask, attributes, flags != 0 ? flags : kUsualFlags, state), found);
  });
}

int VaultStorage::FindFirstEx(std::u16string_view folder, std::u16string_view query, uint32_t flags,
                              VaultFindState* state, bool* found) {
  return WithVault([&](VaultHandle& vault) {
    return TellEnd(VaultFindFirstEx(vault, folder, query, flags != 0 ? flags : kUsualFlags, state), found);
  });
}

int VaultStorage::FindNext(VaultFindState* state, bool* found) {
  return WithVault([&](VaultHandle& vault) { return TellEnd(VaultFindNext(vault, state), found); });
}

int VaultStorage::GetEntryInfo(std::u16string_view path, uint32_t flags, VaultSearchData* data) {
  return Call(VaultGetEntryInfo, path, flags, false, data);
}

int VaultStorage::SetEntryInfo(std::u16string_view path, uint32_t fields, const EntryHeader& values) {
  return Call(VaultSetEntryInfo, path, fields, values);
}

int VaultStorage::SetFileSize(std::u16string_view path, uint64_t bytes, std::u16string_view password) {
  return Call(VaultSetFileSize, path, bytes, BytesOf(password));
}

int VaultStorage::SetFileCompression(std::u16string_view path, const CompressionRecord& compression,
                                     std::u16string_view password) {
  return Call(VaultSetFileCompression, path, compression, BytesOf(password));
}

int VaultStorage::SetFileEncryption(std::u16string_view path, std::u16string_view password, uint8_t mode,
                                    std::u16string_view new_password) {
  return Call(VaultSetFileEncryption, path, BytesOf(password), mode, BytesOf(new_password));
}

int VaultStorage::CheckFilePassword(std::u16string_view path, std::u16string_view password, bool* is_valid) {
  return Call(VaultCheckFileKey, path, BytesOf(password), is_valid);
}

int VaultStorage::SetFilePassword(std::u16string_view path, std::u16string_view password, uint32_t seconds) {
  return Call(VaultCacheFileKey, path, BytesOf(password), seconds);
}

int VaultStorage::ForgetFilePassword(std::u16string_view path) {
  return WithVault([&](VaultHandle& vault) {
    if (!path.empty()) return VaultForgetFileKey(vault, path);
    VaultForgetAllFileKeys(vault);
    return 0;
  });
}

}  // namespace tarn::vault
