// TarnCore: the settings that `Config` reads and writes by name.
#include <string>

#include "ctlclass/tarn/setting_fields.h"
#include "drvsuplib/errors.h"
#include "drvsuplib/misc/event_log_switch.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/errors.h"
#include "platform/text/text.h"
#include "storlib/drives.h"
#include "storlib/storages.h"
#include "tarnapi/containers.h"
#include "tarnapi/control.h"

namespace tarn {

using platform::SystemError;
using S = TarnSettings;

namespace {

constexpr int kUtf8 = 65001, kSystemCodePage = 0;

struct ConfigRow {
  const char* name;
  int (*set)(TarnCore& core, ConfigSetting& setting);
  int (*query)(TarnCore& core, const char** result);
};

int AnswerBool(TarnCore& core, const char** result, bool value) {
  return core.SetConfigResult(result, value ? "True" : "False");
}

template <auto kMember, TarnGuard kGuard = TarnGuard::kNone, TarnSettingSend kSend = nullptr,
          TarnAccepts kAccepts = nullptr>
constexpr ConfigRow Field(const char* name) {
  using Rule = TarnField<kMember, kGuard, kSend, kAccepts>;
  constexpr bool kIsBool = std::is_same_v<typename Rule::Value, bool>;
  return {name,
          [](TarnCore& core, ConfigSetting& setting) {
            return Rule::Set(core, kIsBool ? setting.GetBool() : setting.GetInt());
          },
          [](TarnCore& core, const char** result) {
            if constexpr (kIsBool) return AnswerBool(core, result, Rule::Get(core));
            return core.SetConfigResultInt(result, static_cast<int>(Rule::Get(core)));
          }};
}

int Ignore(TarnCore&, ConfigSetting&) {
  return 0;
}

// The three limits live in the driver: setting one leaves the others.
template <uint32_t TarnWriteMemoryLimits::*kLimit>
constexpr ConfigRow MemoryLimit(const char* name) {
  return {name,
          [](TarnCore& core, ConfigSetting& setting) {
            TarnWriteMemoryLimits limits;
            limits.*kLimit = static_cast<uint32_t>(setting.GetInt());
            return core.SetErrorFromSystem(ErrorUnless(TarnSetWriteMemoryLimits(limits)));
          },
          [](TarnCore& core, const char** result) {
            TarnWriteMemoryLimits limits;
            bool known = TarnGetWriteMemoryLimits(&limits);
            return core.SetConfigResultInt(result, known ? static_cast<int>(limits.*kLimit) : 0);
          }};
}

// Its value goes to the driver as a whole, which keeps it.
std::atomic<bool> query_info_handling{false};

int SetQueryInfoHandling(TarnCore& core, ConfigSetting& setting) {
  uint32_t value = setting.GetBool();
  if (!TarnDriverControlIoctl(TarnServiceName(), TarnControl::kNrDeviceQueryInfoHandling, &value,
                              sizeof value))
    return core.SetErrorFromSystem(platform::GetLastError());
  query_info_handling = value != 0;
  return 0;
}

bool IsWholeClusters(const TarnSettings& settings, int64_t value) {
  return value >= 0 && value % settings.sector_size == 0;
}

bool IsSectorSize(const TarnSettings&, int64_t value) {
  return value >= 512 && value <= 4096 && value % 512 == 0;
}

int SetFlushBeforeUnlock(TarnCore& core, ConfigSetting& setting) {
  bool value = setting.GetBool();
  return core.ChangeSetting(TarnGuard::kUntilMount, nullptr, [value](S& settings) {
    settings.flush_file_before_unlock = value;
    settings.flush_file_before_unlock_is_explicit = true;
  });
}

int SetUserModeCacheSize(TarnCore& core, ConfigSetting& setting) {
  if (core.Volume().IsMounted() && core.Settings().file_cache_mode != 0)
    return core.SetErrorFromSystem(SystemError::kAccessDenied);
  bool hexadecimal = setting.value.StartsWith("0x") || setting.value.StartsWith("0X");
  const char* digits = setting.value.Data();
  core.Settings().user_mode_file_cache_size =
      static_cast<int64_t>(std::strtoull(hexadecimal ? digits + 2 : digits, nullptr, hexadecimal ? 16 : 10));
  return 0;
}

int SetContainer(TarnCore& core, ConfigSetting& setting) {
  if (int error = core.CheckGuard(TarnGuard::kUntilStorage)) return error;
  if (!setting.value.IsEmpty())
    return core.SetErrorW(SystemError::kNotSupported, u"Volumes can't be made for a container here");
  core.Settings().docker_container_id_is_explicit = true;
  return 0;
}

int QueryContainer(TarnCore& core, const char** result) {
  TarnContainer current;
  const bool is_in_one = !core.Settings().docker_container_id_is_explicit && TarnGetCurrentSilo(&current);
  return core.SetConfigResultW(result, is_in_one ? current.id.c_str() : u"", kUtf8);
}

int PrefixCodePage(const TarnCore& core) {
  return core.GetCodePage() != 0 ? kUtf8 : kSystemCodePage;
}

int SetNamePrefix(TarnCore& core, ConfigSetting& setting) {
  if (int error = core.CheckGuard(TarnGuard::kUntilStorage)) return error;
  const char16_t* text = setting.GetValueUtf16(PrefixCodePage(core));
  if (text == nullptr) return core.SetErrorFromSystem(SystemError::kNoUnicodeTranslation);
  std::u16string prefix = text;
  if (prefix.find_first_of(u"\\/") != prefix.npos)
    return core.SetErrorFromSystem(SystemError::kInvalidParameter);
  core.Settings().storage_name_prefix = std::move(prefix);
  return 0;
}

int QueryVolumeGuidName(TarnCore& core, const char** result) {
  if (!core.Volume().HasStorage()) return core.RefuseInactive();
  std::u16string name;
  if (!StorLibGetVolumeGuidName(core.Volume().StorageId(), &name))
    return core.SetErrorFromSystem(platform::GetLastError());
  return core.SetConfigResultW(result, name.c_str(), kUtf8);
}

constexpr TarnGuard kAnyTime = TarnGuard::kNone;
constexpr TarnGuard kStorage = TarnGuard::kUntilStorage;
constexpr TarnGuard kMount = TarnGuard::kUntilMount;

constexpr ConfigRow kRows[] = {
    Field<&S::allow_originator_buffer_mapping, kMount>("AllowOriginatorBufferMapping"),
    Field<&S::allow_read_outside_eof>("AllowReadOutsideEof"),
    Field<&S::always_fire_is_directory_empty, kStorage>("AlwaysFireIsDirectoryEmpty"),
    Field<&S::async_delete_storage_notifications>("AsyncDeleteStorageNotifications"),
    Field<&S::cache_during_lock_purge, kStorage, nullptr, Between<0, 3>>("CacheDuringLockPurge"),
    {"CacheDuringLockGetSize",
     [](TarnCore& core, ConfigSetting& setting) {
       return TarnField<&S::cache_during_lock_get_size, kStorage>::Set(core, setting.GetBool());
     },
     Field<&S::cache_during_lock_get_size>("").query},
    {"ClusterSize", Field<&S::cluster_size, kStorage, nullptr, IsWholeClusters>("").set,
     [](TarnCore& core, const char** result) {
       const S& settings = core.Settings();
       return core.SetConfigResultInt(result,
                                      settings.cluster_size ? settings.cluster_size : settings.sector_size);
     }},
    {"DockerContainerId", SetContainer, QueryContainer},
    Field<&S::correct_allocation_sizes, kStorage>("CorrectAllocationSizes"),
    Field<&S::fast_rename_move, kStorage>("FastRenameMove"),
    Field<&S::file_cache_policy_purge_on_close, kAnyTime, SendPurgeOnClose>("FileCachePolicyPurgeOnClose"),
    Field<&S::file_cache_policy_write_through, kAnyTime, SendWriteThrough>("FileCachePolicyWriteThrough"),
    Field<&S::fire_set_file_size_on_write, kStorage>("FireSetFileSizeOnWrite"),
    Field<&S::update_last_write_time_on_contents_change, kStorage>("UpdateLastWriteTimeOnContentsChange"),
    Field<&S::force_file_close, kMount>("ForceFileClose"),
    Field<&S::force_file_close_delay, kMount, nullptr, Between<500, INT32_MAX>>("ForceFileCloseDelay"),
    {"FlushFileBeforeUnlock", SetFlushBeforeUnlock, Field<&S::flush_file_before_unlock>("").query},
    Field<&S::lock_retry_interval, kMount, nullptr, Between<100, INT32_MAX>>("LockRetryInterval"),
    Field<&S::max_read_block_size, kAnyTime, SendMaxReadBlockSize, NotNegative>("MaxReadBlockSize"),
    Field<&S::max_write_block_size, kAnyTime, SendMaxWriteBlockSize, NotNegative>("MaxWriteBlockSize"),
    Field<&S::max_worker_thread_count, kMount>("MaxWorkerThreadCount"),
    Field<&S::min_worker_thread_count, kMount>("MinWorkerThreadCount"),
    {"NrDeviceQueryInfoHandling", SetQueryInfoHandling,
     [](TarnCore& core, const char** result) { return AnswerBool(core, result, query_info_handling); }},
    Field<&S::omit_event_filenames>("OmitEventFilenames"),
    MemoryLimit<&TarnWriteMemoryLimits::physical_memory_write_use>("PhysicalMemoryWriteUseLimit"),
    Field<&S::sector_size, kStorage, nullptr, IsSectorSize>("SectorSize"),
    {"StorageNamePrefix", SetNamePrefix,
     [](TarnCore& core, const char** result) {
       return core.SetConfigResultW(result, core.Settings().storage_name_prefix.c_str(),
                                    PrefixCodePage(core));
     }},
    Field<&S::support_search_indexer, kStorage>("SupportSearchIndexer"),
    Field<&S::translate_dos_chars_in_enum_masks>("TranslateDOSCharsInEnumMasks"),
    Field<&S::unused_metadata_lifetime, kAnyTime, SendUnusedMetadataLifetime, Positive>(
        "UnusedMetadataLifetime"),
    Field<&S::use_protective_fs_filter, kMount>("UseProtectiveFSFilter"),
    {"DeviceChangeBroadcastsEnabled", Ignore,
     [](TarnCore& core, const char** result) { return AnswerBool(core, result, kStorLibBroadcasts); }},
    Field<&S::implicit_attribute_updates>("ImplicitAttributeUpdates"),
    Field<&S::skip_driver_version_check>("SkipDriverVersionCheck"),
    Field<&S::support_posix_style_deletion, kMount>("SupportPosixStyleDeletion"),
    Field<&S::support_unlock_all_requests, kMount>("SupportUnlockAllRequests"),
    Field<&S::synchronous_cleanup_file, kMount>("SynchronousCleanupFile"),
    Field<&S::update_metadata_of_open_files, kStorage>("UpdateMetadataOfOpenFiles"),
    Field<&S::update_file_metadata_on_open, kMount>("UpdateFileMetadataOnOpen"),
    {"UserModeFileCacheSize", SetUserModeCacheSize,
     [](TarnCore& core, const char** result) {
       return core.SetConfigResult(result, std::to_string(core.Settings().user_mode_file_cache_size).c_str());
     }},
    Field<&S::user_mode_lock_first, kMount>("UserModeLockFirst"),
    Field<&S::usn_journal_policy, kStorage, nullptr, Between<0, 2>>("USNJournalPolicy"),
    {"VolumeGuidName", Ignore, QueryVolumeGuidName},
    Field<&S::worker_initial_stack_size, kMount>("WorkerInitialStackSize"),
    MemoryLimit<&TarnWriteMemoryLimits::requests_absolute>("WriteRequestsMemoryLimitAbsolute"),
    MemoryLimit<&TarnWriteMemoryLimits::requests_percent>("WriteRequestsMemoryLimitPercent"),
    Field<&S::zero_originator_buffer_before_mapping, kMount>("ZeroOriginatorBufferBeforeMapping"),
    {"LoggingEnabled",
     [](TarnCore& core, ConfigSetting& setting) {
       return core.SetErrorFromSystem(ErrorUnless(TarnSetLoggingEnabled(setting.GetBool())));
     },
     [](TarnCore& core, const char** result) { return AnswerBool(core, result, EvtLogIsEnabled()); }},
};

}  // namespace

TarnCore::TarnCore(TarnEvents& events) : events_(events) {
  EvtLogSetSourceName(u"TARN");  // whose switch `LoggingEnabled` turns
}

int TarnCore::Config(ConfigSetting& setting, const char** result) {
  for (const ConfigRow& row : kRows)
    if (setting.Is(row.name)) return setting.is_query ? row.query(*this, result) : row.set(*this, setting);
  return ComponentBase::Config(setting, result);
}

}  // namespace tarn
