#include "ctlclass/tarn/capabilities.h"

namespace tarn {

namespace {

using Switch = bool TarnSettings::*;

struct CapabilityRow {
  uint32_t bit;
  Switch setting;
  bool set_when = true;
};
constexpr CapabilityRow kCapabilities[] = {
    {0x1, &TarnSettings::process_restrictions_enabled},
    {0x2, &TarnSettings::use_short_file_names},
    {0x4, &TarnSettings::capability_bit02_disabled, false},
    {0x8, &TarnSettings::capability_bit03},
    {0x20, &TarnSettings::correct_allocation_sizes},
    {0x40, &TarnSettings::capability_bit06},
    {0x80, &TarnSettings::capability_bit07},
    {0x200, &TarnSettings::use_quotas},
    {0x800, &TarnSettings::fire_set_file_size_on_write, false},
    {0x1000, &TarnSettings::use_reparse_points},
    {0x2000, &TarnSettings::use_protective_fs_filter},
    {0x8000, &TarnSettings::allow_read_outside_eof},
    {0x20000, &TarnSettings::zero_originator_buffer_before_mapping},
    {0x40000, &TarnSettings::force_file_close},
    {0x80000, &TarnSettings::support_posix_style_deletion},
    {0x100000, &TarnSettings::synchronous_cleanup_file},
    {0x200000, &TarnSettings::flush_file_before_unlock},
    {0x400000, &TarnSettings::support_unlock_all_requests},
    {0x800000, &TarnSettings::capability_bit23},
    {0x1000000, &TarnSettings::update_last_write_time_on_contents_change, false},
    {0x2000000, &TarnSettings::always_fire_is_directory_empty},
    {0x10000000, &TarnSettings::user_mode_lock_first},
    {0x20000000, &TarnSettings::use_extended_attributes},
    {0x40000000, &TarnSettings::capability_bit30},
};
constexpr uint32_t kAlways = 0x10 | 0x8000000;
constexpr uint32_t kMapsOriginatorBuffers = 0x10000, kUpdatesMetadataOfOpenFiles = 0x4000000;

struct EntryRow {
  uint64_t entries;
  Switch setting;
};
constexpr EntryRow kEntries[] = {
    {TarnEntry::kFileNameByFileId, &TarnSettings::use_file_ids},
    {TarnEntry::kGetObjectId, &TarnSettings::use_object_ids},
    {TarnEntry::kIsDirectoryEmpty, &TarnSettings::use_directory_empty_event},
    {TarnEntry::kNamedStreams, &TarnSettings::use_named_streams},
    {TarnEntry::kSetFileSecurity | TarnEntry::kGetFileSecurity, &TarnSettings::use_file_security},
    {TarnEntry::kEnumerateHardLinks | TarnEntry::kCreateHardLink, &TarnSettings::use_hard_links},
    {TarnEntry::kQuotas, &TarnSettings::use_quotas},
    {TarnEntry::kReparsePoints, &TarnSettings::use_reparse_points},
    {TarnEntry::kOffload, &TarnSettings::use_offload},
};
constexpr uint64_t kAlwaysThere = TarnEntry::kCleanupFile | TarnEntry::kFlushFile |
                                  TarnEntry::kSetValidDataLength | TarnEntry::kFsctl | TarnEntry::kIoctl |
                                  TarnEntry::kLocks | TarnEntry::kSetObjectId | TarnEntry::kAllocatedRanges |
                                  TarnEntry::kCompressionInfo | TarnEntry::kZeroizeFileRange;

}  // namespace

TarnCallbackSet MakeCallbackSet(TarnCallbacks& callbacks, const TarnSettings& settings) {
  TarnCallbackSet set;
  set.callbacks = &callbacks;
  set.entries = kAlwaysThere;
  for (const EntryRow& row : kEntries)
    if (settings.*row.setting) set.entries |= row.entries;
  set.capabilities = kAlways;
  for (const CapabilityRow& row : kCapabilities)
    if (settings.*row.setting == row.set_when) set.capabilities |= row.bit;
  if (settings.allow_originator_buffer_mapping && settings.file_cache_mode != 0)
    set.capabilities |= kMapsOriginatorBuffers;
  if (settings.update_metadata_of_open_files != 0) set.capabilities |= kUpdatesMetadataOfOpenFiles;
  set.max_read_block_size = static_cast<uint32_t>(settings.max_read_block_size);
  set.max_write_block_size = static_cast<uint32_t>(settings.max_write_block_size);
  set.cluster_size = static_cast<uint32_t>(settings.cluster_size);
  return set;
}

}  // namespace tarn
