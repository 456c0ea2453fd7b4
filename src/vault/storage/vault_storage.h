// One container as the components use it: its settings while it is closed, its files and tags while it is open.
//
//   VaultStorage storage;
//   storage.Set<&StorageSettings::file>(u"/var/cache/box");
//   storage.Set<&StorageSettings::page_size>(65536u);
//   if (int error = storage.Open(StorageMode::kOpenAlways, Journaling::kOn)) …       // also the last error
//
// Every failure is also the calling thread's last error, with its text. Calls on a closed storage give kVaultNotOpen.
// Any thread may use an open storage; settings, opening and closing are the owner's.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "netlib/base/component/component_base.h"
#include "vault/base/without_throwing.h"
#include "vault/handle/options.h"
#include "vault/paths/entry_settings.h"
#include "vault/paths/files.h"
#include "vault/paths/find.h"
#include "vault/paths/named_tags.h"
#include "vault/paths/tags.h"
#include "vault/storage/vault_events.h"
#include "vault/storage/vault_stream.h"
#include "vault/upkeep/repair.h"

namespace tarn::vault {

enum class StorageMode : int {
  kCreateNew = 0,     // kVaultExists when there is one
  kCreateAlways = 1,  // instead of an old one
  kOpenExisting = 2,  // kVaultMissing when there is none
  kOpenAlways = 3,
};

enum class Journaling : int { kOff = 0, kOn = 1, kFull = 2 };

// Once a container is open, what is stored in it stands here too.
struct StorageSettings {
  std::u16string file = {};
  std::u16string label = {};
  uint32_t page_size = 4096;
  uint32_t part_size = 0;        // 0 = one file
  uint32_t max_inline_name = 0;  // units of a name inside a folder's pages; 0 = by the page size
  char16_t separator = u'\\';
  int name_case = 0;
  bool read_only = false;
  bool callback_mode = false;  // the container is reached through the events
  bool update_access_time = false;
  bool os_caching = true;
  bool owner_only = false;  // nobody else may open a new container; not for parts
  bool move_streams = true;
  uint64_t minimum_size = 0;  // bytes that the container never has less or more of; 0 = no bound
  uint64_t maximum_size = 0;
  uint32_t compact_percent = 25;  // of free pages, from which on it makes itself shorter; 0 = never
  uint32_t compact_delay = 0;     // milliseconds of rest before that; 0 = in the call that ends last
  uint8_t encryption_mode = 0;
  CompressionRecord file_compression = {};  // of new containers' files
};

struct FileOpening {
  StorageMode mode = StorageMode::kOpenAlways;
  bool reads = true;
  bool writes = true;
  uint8_t encryption = 0;  // this and the compression are for new files
  std::u16string_view password = {};
  CompressionRecord compression = {};
};

// The engine takes a password as the bytes of its text, without a terminator.
inline Password BytesOf(std::u16string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(char16_t)};
}

class VaultStorage : public ComponentBase {
 public:
  // Without events, nobody does what only the application can do.
  explicit VaultStorage(VaultEvents* events = nullptr);
  ~VaultStorage() override;

  int Config(ConfigSetting& setting, const char** result) override;
  int Reset();  // forgets all settings and passwords of a closed storage

  const StorageSettings& settings() const { return settings_; }
  // kVaultOpen while it is open.
  template <auto kField, typename Value>
  int Set(Value value) {
    if (IsOpen()) return SetErrorByCode(VaultError::kVaultOpen);
    settings_.*kField = std::move(value);
    return 0;
  }
  int SetLabel(std::u16string_view label);  // an open container keeps 127 units of it
  // Also gives it to an open container, which may wait for it.
  int SetPassword(std::u16string_view password);
  // Encrypts everything in an open container with another password; mode 0 removes the encryption.
  int SetEncryption(uint8_t mode, std::u16string_view old_password, std::u16string_view password);
  int SetPageCacheSize(uint32_t bytes);
  int SetSizeRange(int64_t minimum, int64_t maximum);  // bytes; 0 = no bound
  int SetAutoCompaction(uint32_t percent, uint32_t delay);
  // Of files that are made or opened without a password: the first one is tried, the second one encrypts new ones.
  int SetDefaultFileEncryption(uint8_t mode, std::u16string_view opens, std::u16string_view encrypts);

  int Open(StorageMode mode, Journaling journaling);
  int Close();  // and all its streams; returns the first error
  bool IsOpen() const { return handle_ != nullptr; }
  bool Exists();  // whether there is something of that name

  // Whether that is a container, whoever can open it.
  int IsValidVault(bool* is_valid);
  int CheckPassword(std::u16string_view password, bool* is_valid);
  // What was deleted makes the container shorter; `is_done` is false when open files are in the way.
  int Compact(bool* is_done);
  int SetSize(uint64_t bytes);  // in whole pages; kVaultFull when more is in use
  int QuerySpace(bool may_grow, VaultSpace* space);
  int FinishCommits();  // then what was deleted counts as free, and the disk has its room
  int AwaitChanges();   // until all are safe, also those that were to be later
  int GetFailure();     // after which it keeps no more changes, until it is opened anew
  // While it is closed; handle/repair.h says what becomes of it.
  int CheckAndRepair(uint16_t lost_tag = 0, bool* has_mended = nullptr);
  bool IsCorrupted();
  // Its flags, as in handle/handle.h; of a closed container, what its header says. 0 after an error.
  uint32_t VaultState();

  // The streams belong to the caller, and end at the latest with the container.
  int FileExists(std::u16string_view path, bool* exists);
  int OpenFile(std::u16string_view path, const FileOpening& opening, std::unique_ptr<VaultStream>* stream);
  int OpenRootData(std::unique_ptr<VaultStream>* stream);

  int CreateDirectory(std::u16string_view path, bool with_parents);
  int CreateLink(std::u16string_view path, std::u16string_view target);
  int DeleteFile(std::u16string_view path, Safe safe = Safe::kNow);  // or an empty folder
  int MoveFile(std::u16string_view path, std::u16string_view new_path, bool replace);
  int CheckDirectoryEntries(std::u16string_view path, bool* is_empty);
  // As it is stored, or the whole path that it leads to.
  int GetLinkTarget(std::u16string_view path, bool resolve, std::u16string* target);

  // Whole folders, as in copy/copy_folders.h. The events take the place of its hooks and progress.
  int ImportFolder(std::u16string_view disk_folder, std::u16string_view folder, FolderCopy copy);
  int ExportFolder(std::u16string_view folder, std::u16string_view disk_folder, FolderCopy copy);

  // `found` is false when there is nothing, or nothing more. 0 asks for all but the space used.
  int FindFirst(std::u16string_view mask, uint32_t attributes, uint32_t flags, VaultFindState* state,
                bool* found);
  // What a query selects in a folder; search/query.h has the language.
  int FindFirstEx(std::u16string_view folder, std::u16string_view query, uint32_t flags,
                  VaultFindState* state, bool* found);
  int FindNext(VaultFindState* state, bool* found);
  int GetEntryInfo(std::u16string_view path, uint32_t flags, VaultSearchData* data);

  // As in handle/entry_settings.h.
  int SetEntryInfo(std::u16string_view path, uint32_t fields, const EntryHeader& values);
  int SetFileSize(std::u16string_view path, uint64_t bytes, std::u16string_view password);
  int SetFileCompression(std::u16string_view path, const CompressionRecord& compression,
                         std::u16string_view password);
  int SetFileEncryption(std::u16string_view path, std::u16string_view password, uint8_t mode,
                        std::u16string_view new_password);

  int CheckFilePassword(std::u16string_view path, std::u16string_view password, bool* is_valid);
  // The file opens without its password for some time, or with 0 seconds once.
  int SetFilePassword(std::u16string_view path, std::u16string_view password, uint32_t seconds);
  int ForgetFilePassword(std::u16string_view path);  // an empty path stands for all

  // Values that users attach to an entry by number.
  int FileTagExists(std::u16string_view path, uint16_t tag, bool* exists);
  int GetFileTagSize(std::u16string_view path, uint16_t tag, uint32_t* size);
  int GetFileTag(std::u16string_view path, uint16_t tag, std::vector<uint8_t>* value);
  int SetFileTag(std::u16string_view path, uint16_t tag, TagBytes value);
  int SetFileTags(std::u16string_view path, std::span<const FileTag> tags, Safe safe = Safe::kNow);
  // Does the same as a part of VaultStream::Save, to an entry that nobody has open. It refers to all it is given.
  TreeWork TagChange(std::u16string_view path, std::span<const FileTag> tags);
  int DeleteFileTag(std::u16string_view path, uint16_t tag);

  // The same by name. They have types: kBadTagType for a value of another one.
  int FileTagExists(std::u16string_view path, std::u16string_view name, bool* exists);
  int GetFileTagType(std::u16string_view path, std::u16string_view name, TagType* type);  // kRaw: none
  int DeleteFileTag(std::u16string_view path, std::u16string_view name);
  int GetFileTagAsBool(std::u16string_view path, std::u16string_view name, bool* value);
  int GetFileTagAsDateTime(std::u16string_view path, std::u16string_view name, uint64_t* value);
  int GetFileTagAsNumber(std::u16string_view path, std::u16string_view name, int64_t* value);
  int GetFileTagAsString(std::u16string_view path, std::u16string_view name, std::u16string* value);
  int GetFileTagAsAnsiString(std::u16string_view path, std::u16string_view name, std::u16string* value);
  int SetFileTagAsBool(std::u16string_view path, std::u16string_view name, bool value);
  int SetFileTagAsDateTime(std::u16string_view path, std::u16string_view name, uint64_t value);
  int SetFileTagAsNumber(std::u16string_view path, std::u16string_view name, int64_t value);
  int SetFileTagAsString(std::u16string_view path, std::u16string_view name, std::u16string_view value);
  // Stored in the system's ANSI code page.
  int SetFileTagAsAnsiString(std::u16string_view path, std::u16string_view name, const std::u16string& value);

  // For what the engine offers beyond this; null while it is closed.
  VaultHandle* handle() { return handle_.get(); }

  int GetModulePath(std::u16string* path);  // of the running program
  int FileMatchesMask(std::u16string_view mask, std::u16string_view name, bool exact_case, bool* matches);

 private:
  int Record(int error) { return error == 0 ? 0 : SetErrorByCode(error); }
  template <typename Work>
  int WithVault(Work work) {
    if (!IsOpen()) return Record(VaultError::kVaultNotOpen);
    return Record(WithoutThrowing([&] { return work(*handle_); }));
  }
  template <typename... Parameters, typename... Arguments>
  int Call(int (*function)(VaultHandle&, Parameters...), const Arguments&... arguments) {
    return WithVault([&](VaultHandle& vault) { return function(vault, arguments...); });
  }
  [[nodiscard]] int CheckNew();
  [[nodiscard]] int OpenEngine(StorageMode mode, Journaling journaling, HandleOwner* handle);
  [[nodiscard]] int AttachEngineCallbacks(VaultHandle& handle, bool is_new);
  [[nodiscard]] int ReadSettings(VaultHandle& handle);
  [[nodiscard]] int CheckFile(VaultInfo* info);
  [[nodiscard]] int MakeStream(int error, StreamOwner handle, bool reads, bool writes,
                               std::unique_ptr<VaultStream>* stream);

  VaultEvents no_events_;
  VaultEvents& events_;
  EventHooks hooks_;
  StorageSettings settings_;
  std::u16string password_;
  uint8_t file_mode_ = 0;
  std::u16string file_opens_;
  std::u16string file_encrypts_;
  uint32_t page_cache_size_ = 16u << 20;
  HandleOwner handle_;
  std::shared_ptr<OpenStreams> streams_ = std::make_shared<OpenStreams>();
};

}  // namespace tarn::vault
