#include "ctlclass/tarn/setting_sends.h"

#include "platform/threads/sleep.h"
#include "tarnapi/control.h"
#include "tarnapi/mcache.h"

namespace tarn {

namespace {

bool Send(uint32_t storage, uint32_t code, int64_t value) {
  return StorLibSend(storage, code, static_cast<uint32_t>(value));
}

// Right after the mount the volume may not take it yet.
bool SendFirst(uint32_t storage, const TarnSettings& settings) {
  constexpr int kMoreTries = 10;
  constexpr uint32_t kBetweenTries = 1000;
  for (int i = 0; i < kMoreTries; ++i) {
    if (SendMetadataCacheEnabled(storage, settings)) return true;
    platform::Sleep(kBetweenTries);
  }
  return SendMetadataCacheEnabled(storage, settings);
}

bool SendForceFileCloseDelay(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kForcedCloseDelay, settings.force_file_close_delay);
}

bool SendLockRetryInterval(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kLockRetryInterval, settings.lock_retry_interval);
}

bool SendParameter64IfSet(uint32_t storage, const TarnSettings& settings) {
  return settings.storage_parameter64 == 0 || SendStorageParameter64(storage, settings);
}

bool SendUsnJournalPolicy(uint32_t storage, const TarnSettings& settings) {
  return settings.usn_journal_policy == 0 ||
         Send(storage, TarnControl::kUsnJournalPolicy, settings.usn_journal_policy);
}

bool SendStorageTimeoutOption(uint32_t storage, const TarnSettings& settings) {
  constexpr uint32_t kMinute = 60000, kNever = 0xFFFFFFFF;
  return Send(storage, TarnControl::kStorageTimeout, settings.storage_timeout_option ? kMinute : kNever);
}

bool SendCacheDuringLock(uint32_t storage, const TarnSettings& settings) {
  struct Options {
    uint32_t purge;
    uint32_t get_size;
  };
  return StorLibSend(storage, TarnControl::kCacheDuringLock,
                     Options{static_cast<uint32_t>(settings.cache_during_lock_purge),
                             static_cast<uint32_t>(settings.cache_during_lock_get_size)});
}

}  // namespace

bool SendFileCacheMode(uint32_t storage, const TarnSettings& settings) {
  constexpr uint32_t kCodes[] = {TarnControl::kFileCacheMode0, TarnControl::kFileCacheMode1,
                                 TarnControl::kFileCacheMode2};
  uint32_t current = 0;
  auto wanted = static_cast<uint32_t>(settings.file_cache_mode);
  if (!TarnGetFileCacheMode(storage, &current)) return false;
  if (current == wanted) return true;
  if (wanted == kUserModeFileCache)
    return TarnEnableUserModeFileCache(storage, settings.user_mode_file_cache_size);
  if (!StorLibStorageDeviceIoControl(storage, kCodes[wanted])) return false;
  if (current == kUserModeFileCache) TarnMemoryServiceRelease(storage);
  return true;
}

bool SendMetadataCacheEnabled(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kMetadataCacheDisabled, !settings.metadata_cache_enabled);
}

bool SendMetadataCacheSize(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kMetadataCacheSize, settings.metadata_cache_size);
}

bool SendNonExistentFilesCacheEnabled(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kNonExistentFilesCacheDisabled,
              !settings.non_existent_files_cache_enabled);
}

bool SendNonExistentFilesCacheSize(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kNonExistentFilesCacheSize, settings.non_existent_files_cache_size);
}

bool SendUnusedMetadataLifetime(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kUnusedMetadataLifetime, settings.unused_metadata_lifetime);
}

bool SendStorageParameter64(uint32_t storage, const TarnSettings& settings) {
  return StorLibSend(storage, TarnControl::kParameter64, settings.storage_parameter64);
}

bool SendMaxReadBlockSize(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kMaxReadBlockSize, settings.max_read_block_size);
}

bool SendMaxWriteBlockSize(uint32_t storage, const TarnSettings& settings) {
  return Send(storage, TarnControl::kMaxWriteBlockSize, settings.max_write_block_size);
}

bool SendPurgeOnClose(uint32_t storage, const TarnSettings& settings) {
  return TarnSetStorageFeature(storage, TarnFeature::kPurgeOnClose,
                               settings.file_cache_policy_purge_on_close);
}

bool SendWriteThrough(uint32_t storage, const TarnSettings& settings) {
  return TarnSetStorageFeature(storage, TarnFeature::kWriteThrough, settings.file_cache_policy_write_through);
}

bool SendProcessRestrictions(uint32_t storage, const TarnSettings& settings) {
  constexpr int kOn = 4;
  return Send(storage, TarnControl::kProcessRestrictions, settings.process_restrictions_enabled ? kOn : 0);
}

bool SendSettingsAfterMount(uint32_t storage, const TarnSettings& settings) {
  constexpr TarnSettingSend kSends[] = {
      SendFirst,
      SendMetadataCacheSize,
      SendUnusedMetadataLifetime,
      SendFileCacheMode,
      SendNonExistentFilesCacheSize,
      SendForceFileCloseDelay,
      SendLockRetryInterval,
      SendNonExistentFilesCacheEnabled,
      SendParameter64IfSet,
      SendUsnJournalPolicy,
      SendStorageTimeoutOption,
      SendCacheDuringLock,
      SendPurgeOnClose,
      SendWriteThrough,
  };
  for (TarnSettingSend send : kSends)
    if (!send(storage, settings)) return false;
  return true;
}

}  // namespace tarn
