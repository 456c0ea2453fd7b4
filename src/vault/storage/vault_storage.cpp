#include "vault/storage/vault_storage.h"

#include "netlib/base/component/setting_table.h"
#include "platform/errors.h"
#include "vault/base/os.h"
#include "vault/handle/compaction.h"
#include "vault/handle/handle_state.h"
#include "vault/upkeep/keys.h"
#include "vault/upkeep/repair.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kUsualCacheSize = 16u << 20;

void Wipe(std::u16string* text) {
  VaultWipeMemory(text->data(), text->size() * sizeof(char16_t));
  text->clear();
}

}  // namespace

VaultStorage::VaultStorage(VaultEvents* events)
    : events_(events != nullptr ? *events : no_events_), hooks_{*this, events_} {}

VaultStorage::~VaultStorage() {
  if (IsOpen()) (void)Close();
  for (std::u16string* secret : {&password_, &file_opens_, &file_encrypts_}) Wipe(secret);
}

int VaultStorage::Config(ConfigSetting& setting, const char** result) {
  using Row = SettingRow<VaultStorage>;
  static constexpr Row kRows[] = {
      {"MaxNonPagedNameLength",
       [](VaultStorage& storage, const ConfigSetting& value) {
         return storage.Set<&StorageSettings::max_inline_name>(static_cast<uint32_t>(value.GetInt()));
       },
       [](VaultStorage& storage, const ConfigSetting&) {
         return SettingText(storage.settings_.max_inline_name);
       }},
      {"PartSize",
       [](VaultStorage& storage, const ConfigSetting& value) {
         return storage.Set<&StorageSettings::part_size>(static_cast<uint32_t>(value.GetInt()));
       },
       [](VaultStorage& storage, const ConfigSetting&) { return SettingText(storage.settings_.part_size); }},
      {"PageCacheSize",
       [](VaultStorage& storage, const ConfigSetting& value) {
         return storage.SetPageCacheSize(static_cast<uint32_t>(value.GetInt()));
       },
       [](VaultStorage& storage, const ConfigSetting&) { return SettingText(storage.page_cache_size_); }},
      {"AutoCompactDelay",
       [](VaultStorage& storage, const ConfigSetting& value) {
         return storage.SetAutoCompaction(storage.settings_.compact_percent,
                                          static_cast<uint32_t>(value.GetInt()));
       },
       [](VaultStorage& storage, const ConfigSetting&) {
         return SettingText(storage.settings_.compact_delay);
       }},
      {"DefaultFileCompressionLevel",
       [](VaultStorage& storage, const ConfigSetting& value) {
         storage.settings_.file_compression.level = static_cast<uint8_t>(value.GetInt());
         return 0;
       },
       [](VaultStorage& storage, const ConfigSetting&) {
         return SettingText(int{storage.settings_.file_compression.level});
       }},
      {"AllowMoveStreamsBetweenFiles",
       [](VaultStorage& storage, const ConfigSetting& value) {
         storage.settings_.move_streams = value.GetBool();
         return 0;
       },
       [](VaultStorage& storage, const ConfigSetting&) {
         return SettingText(storage.settings_.move_streams);
       }},
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  return ComponentBase::Config(setting, result);
}

int VaultStorage::Reset() {
  if (IsOpen()) return SetErrorByCode(VaultError::kVaultOpen);
  settings_ = {.label = u"Tarn Vault", .move_streams = false};
  page_cache_size_ = kUsualCacheSize;
  (void)SetPassword({});
  (void)SetDefaultFileEncryption(0, {}, {});
  ResetState();
  return 0;
}

int VaultStorage::SetLabel(std::u16string_view label) {
  if (!IsOpen()) return Set<&StorageSettings::label>(std::u16string(label));
  const int error = VaultSetLabel(*handle_, label);
  return Record(error != 0 ? error : ReadSettings(*handle_));
}

int VaultStorage::SetPassword(std::u16string_view password) {
  Wipe(&password_);
  password_ = password;
  return IsOpen() ? Record(VaultChangePassword(*handle_, BytesOf(password_))) : 0;
}

int VaultStorage::SetEncryption(uint8_t mode, std::u16string_view old_password,
                                std::u16string_view password) {
  const int error = WithVault([&](VaultHandle& vault) {
    return VaultReplaceEncryption(vault, BytesOf(old_password), mode, BytesOf(password), hooks_.Progress());
  });
  if (error != 0) return error;
  // The next opening wants the new one.
  Wipe(&password_);
  password_ = password;
  return Record(ReadSettings(*handle_));
}

int VaultStorage::SetDefaultFileEncryption(uint8_t mode, std::u16string_view opens,
                                           std::u16string_view encrypts) {
  Wipe(&file_opens_);
  Wipe(&file_encrypts_);
  file_mode_ = mode;
  file_opens_ = opens;
  file_encrypts_ = encrypts;
  if (!IsOpen()) return 0;
  return Record(
      VaultSetFileEncryptionDefaults(*handle_, mode, BytesOf(file_opens_), BytesOf(file_encrypts_)));
}

int VaultStorage::SetPageCacheSize(uint32_t bytes) {
  if (IsOpen())
    if (int error = Record(VaultSetPageCacheSize(*handle_, bytes))) return error;
  page_cache_size_ = bytes;
  return 0;
}

int VaultStorage::SetAutoCompaction(uint32_t percent, uint32_t delay) {
  if (IsOpen())
    if (int error = Record(VaultSetCompaction(*handle_, percent, delay))) return error;
  settings_.compact_percent = percent;
  settings_.compact_delay = delay;
  return 0;
}

int VaultStorage::SetSizeRange(int64_t minimum, int64_t maximum) {
  const bool is_wrong = minimum < 0 || maximum < 0 || (!IsOpen() && maximum != 0 && minimum > maximum);
  if (is_wrong) return Record(platform::SystemError::kInvalidParameter);
  const uint64_t least = static_cast<uint64_t>(minimum);
  const uint64_t most = static_cast<uint64_t>(maximum);
  if (IsOpen())
    if (int error = Record(VaultSetSizeRange(*handle_, least, most, hooks_.Progress()))) return error;
  settings_.minimum_size = least;
  settings_.maximum_size = most;
  return 0;
}

bool VaultStorage::Exists() {
  if (!settings_.callback_mode) return VaultOsPathExists(settings_.file);
  const VaultUserIoCallbacks io = hooks_.Io();
  int64_t file = -1;
  uint8_t read_only = 1;
  if (io.open(io.context, settings_.file.c_str(), &file, &read_only) != 0) return false;
  (void)io.close(io.context, &file);
  return true;
}

int VaultStorage::Open(StorageMode mode, Journaling journaling) {
  if (IsOpen()) return SetErrorByCode(VaultError::kVaultOpen);
  HandleOwner handle;
  if (int error = Record(WithoutThrowing([&] { return OpenEngine(mode, journaling, &handle); })))
    return error;
  handle_ = std::move(handle);
  return 0;
}

// What an application's store holds is lost with the first call that makes a new container there.
int VaultStorage::CheckNew() {
  VaultCryptHooks crypt;
  VaultCompressionHooks compression;
  hooks_.Install(&crypt);
  hooks_.Install(&compression);
  if (int error = VaultCheckPageSize(settings_.page_size)) return error;
  if (int error = VaultCheckEncryptionMode(crypt, StoredMode(settings_.encryption_mode))) return error;
  if (settings_.encryption_mode != 0 && password_.empty()) return VaultError::kInvalidPassword;
  if (int error = VaultCheckPageCacheSize(page_cache_size_, settings_.page_size)) return error;
  CompressionRecord files = settings_.file_compression;
  files.unit = 0;
  return VaultCheckCompression(compression, &files);
}

int VaultStorage::OpenEngine(StorageMode mode, Journaling journaling, HandleOwner* handle) {
  const bool always_makes = mode == StorageMode::kCreateNew || mode == StorageMode::kCreateAlways;
  const bool exists = settings_.callback_mode ? !always_makes : Exists();
  if (!exists && mode == StorageMode::kOpenExisting) return VaultError::kVaultMissing;
  if (exists && mode == StorageMode::kCreateNew) return VaultError::kVaultExists;
  const bool is_new = !exists || mode == StorageMode::kCreateAlways;

  const VaultOptions options{.name_case = settings_.name_case,
                             .journaling = journaling != Journaling::kOff,
                             .full_journaling = journaling == Journaling::kFull,
                             .separator = settings_.separator,
                             .update_access_time = settings_.update_access_time,
                             .os_caching = settings_.os_caching,
                             .allow_moving_streams = settings_.move_streams,
                             .owner_only = settings_.owner_only};
  if (!is_new) {
    const OpenRequest request{.name = settings_.file, .read_only = settings_.read_only};
    const int error = settings_.callback_mode ? VaultOpenCallbacks(request, options, hooks_.Io(), handle)
                                              : VaultOpen(request, options, handle);
    return error != 0 ? error : AttachEngineCallbacks(**handle, false);
  }
  if (int error = CheckNew()) return error;
  const FormatRequest request{
      .name = settings_.file,
      .overwrite = mode == StorageMode::kCreateAlways,
      .page_size = settings_.page_size,
      .part_size = settings_.part_size,
      .name_limit = settings_.max_inline_name,
      .label = settings_.label,
      .prepare = [this](VaultHandle& made) { return AttachEngineCallbacks(made, true); }};
  return settings_.callback_mode ? VaultCreateCallbacks(request, options, hooks_.Io(), handle)
                                 : VaultCreate(request, options, handle);
}

int VaultStorage::AttachEngineCallbacks(VaultHandle& handle, bool is_new) {
  hooks_.Install(&handle.crypt);
  hooks_.Install(&handle.compression);
  VaultSpaceQuery space{.is_enabled = true};
  if (settings_.callback_mode) hooks_.Install(&space);
  VaultSetSpaceQuery(handle, space);
  if (is_new && settings_.encryption_mode != 0) {
    if (password_.empty()) return VaultError::kInvalidPassword;
    if (int error = VaultSetEncryption(handle, settings_.encryption_mode, BytesOf(password_))) return error;
  } else if (!is_new && !password_.empty()) {
    if (int error = VaultChangePassword(handle, BytesOf(password_))) return error;
  }
  CompressionRecord compression = settings_.file_compression;
  compression.unit = 0;  // the usual one
  if (is_new && compression.method != 0)
    if (int error = VaultSetFileCompression(handle, u"/", compression, {})) return error;
  if (is_new && (settings_.minimum_size != 0 || settings_.maximum_size != 0))
    if (int error =
            VaultSetSizeRange(handle, settings_.minimum_size, settings_.maximum_size, hooks_.Progress()))
      return error;
  if (int error = VaultSetCompaction(handle, settings_.compact_percent, settings_.compact_delay))
    return error;
  if (!file_opens_.empty() || !file_encrypts_.empty())
    if (int error =
            VaultSetFileEncryptionDefaults(handle, file_mode_, BytesOf(file_opens_), BytesOf(file_encrypts_)))
      return error;
  if (page_cache_size_ != kUsualCacheSize)
    if (int error = VaultSetPageCacheSize(handle, page_cache_size_)) return error;
  return ReadSettings(handle);
}

int VaultStorage::ReadSettings(VaultHandle& handle) {
  VaultInfo info;
  if (int error = VaultGetInfo(handle, &info)) return error;
  settings_.page_size = info.page_size;
  settings_.part_size = info.part_size;
  settings_.max_inline_name = info.name_limit;
  settings_.encryption_mode = info.encryption_mode;
  settings_.read_only = (info.state & VaultState::kReadOnly) != 0;
  settings_.label = std::move(info.label);
  VaultSpace space;
  if (int error = VaultQuerySpace(handle, RoomToGrow::kIgnored, &space)) return error;
  settings_.minimum_size = space.minimum;
  settings_.maximum_size = space.maximum;
  return 0;
}

int VaultStorage::Close() {
  if (!IsOpen()) return SetErrorByCode(VaultError::kVaultNotOpen);
  int first_error = 0;
  {
    std::lock_guard closing(VaultGlobalLock());
    std::vector<VaultStream*> streams;
    {
      std::lock_guard lock(streams_->lock);
      streams = streams_->list;
    }
    for (VaultStream* stream : streams) {
      if (!stream->Can(StreamAbility::kSeek)) continue;
      stream->Close();
      if (first_error == 0) first_error = stream->GetLastErrorCode();
    }
  }
  const int error = VaultCloseAndFree(std::move(handle_));
  return Record(first_error != 0 ? first_error : error);
}

int VaultStorage::CheckFile(VaultInfo* info) {
  return settings_.callback_mode ? VaultCheckFileCallbacks(settings_.file, hooks_.Io(), info)
                                 : VaultCheckFile(settings_.file, info);
}

int VaultStorage::IsValidVault(bool* is_valid) {
  VaultInfo info;
  const int error = CheckFile(&info);
  *is_valid = error == 0;
  return error == VaultError::kNotAVault ? 0 : Record(error);
}

int VaultStorage::CheckPassword(std::u16string_view password, bool* is_valid) {
  uint8_t mode = 0;
  return WithVault(
      [&](VaultHandle& vault) { return VaultCheckPassword(vault, BytesOf(password), is_valid, &mode); });
}

int VaultStorage::CheckAndRepair(uint16_t lost_tag, bool* has_mended) {
  if (IsOpen()) return SetErrorByCode(VaultError::kVaultOpen);
  const VaultUserIoCallbacks io = hooks_.Io();
  VaultCryptHooks crypt;
  hooks_.Install(&crypt);
  return Record(VaultCheckAndRepair({.name = settings_.file,
                                     .password = BytesOf(password_),
                                     .crypt = crypt,
                                     .progress = hooks_.Progress(),
                                     .callbacks = settings_.callback_mode ? &io : nullptr,
                                     .lost_tag = lost_tag},
                                    has_mended));
}

bool VaultStorage::IsCorrupted() {
  if (!IsOpen()) SetErrorByCode(VaultError::kVaultNotOpen);
  return IsOpen() && (VaultGetStateFlags(*handle_) & kFlagDamaged) != 0;
}

uint32_t VaultStorage::VaultState() {
  if (IsOpen()) return VaultGetStateFlags(*handle_);
  VaultInfo info;
  return Record(CheckFile(&info)) == 0 ? info.state : 0;
}

}  // namespace tarn::vault
