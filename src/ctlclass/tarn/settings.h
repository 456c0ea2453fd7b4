// The virtual volume's properties and settings with their defaults. config.cpp and properties.cpp say how the application
// reaches each and when it may change.
#pragma once

#include <cstdint>
#include <string>

#include "platform/system/guid.h"

namespace tarn {

struct TarnSettings {
  // Properties
  int file_cache_mode = 1;
  std::u16string file_system_name = u"FAT32";
  bool fire_all_open_close_events = false;
  int max_file_name_length = 260;  // in characters
  int max_file_path_length = 32767;
  int64_t storage_parameter64 = 0;
  bool metadata_cache_enabled = true;
  int metadata_cache_size = 2048;
  bool non_existent_files_cache_enabled = true;
  int non_existent_files_cache_size = 2048;
  bool process_restrictions_enabled = false;
  int serialize_events = 0;
  int storage_characteristics = 16;
  std::u16string storage_guid_text = u"{00000000-0000-0000-0000-000000000000}";
  platform::Guid storage_guid = {};
  int storage_type = 0;
  bool storage_timeout_option = true;
  int64_t user_value64 = 0;
  bool use_extended_attributes = false;
  bool use_offload = false;
  bool use_named_streams = false;
  bool use_directory_empty_event = true;
  bool use_quotas = false;
  bool use_file_ids = true;
  bool use_hard_links = false;
  bool use_object_ids = true;
  bool use_reparse_points = false;
  bool use_short_file_names = false;
  bool use_file_security = false;
  bool capability_bit02_disabled = true;
  bool capability_bit03 = false;
  bool capability_bit06 = false;
  bool capability_bit07 = false;
  bool capability_bit23 = false;
  bool capability_bit30 = false;

  // Settings of `Config`
  bool allow_originator_buffer_mapping = true;
  bool allow_read_outside_eof = false;
  bool always_fire_is_directory_empty = false;
  bool async_delete_storage_notifications = true;
  int cache_during_lock_purge = 0;  // 0 to 3
  int cache_during_lock_get_size = 0;
  int cluster_size = 0;  // 0: the sector size
  bool correct_allocation_sizes = true;
  bool fast_rename_move = false;
  bool file_cache_policy_purge_on_close = false;
  bool file_cache_policy_write_through = false;
  bool fire_set_file_size_on_write = true;
  bool update_last_write_time_on_contents_change = true;
  bool force_file_close = true;
  int force_file_close_delay = 3000;  // in milliseconds
  bool flush_file_before_unlock = false;
  bool flush_file_before_unlock_is_explicit = false;
  int lock_retry_interval = 500;  // in milliseconds
  int max_read_block_size = 0;
  int max_write_block_size = 0;
  int max_worker_thread_count = 0;
  int min_worker_thread_count = 0;
  bool omit_event_filenames = false;
  int sector_size = 512;
  std::u16string storage_name_prefix;
  bool support_search_indexer = false;
  bool translate_dos_chars_in_enum_masks = true;
  int unused_metadata_lifetime = 600000;  // in milliseconds
  bool use_protective_fs_filter = false;
  bool implicit_attribute_updates = true;
  bool skip_driver_version_check = false;
  bool support_posix_style_deletion = false;
  bool support_unlock_all_requests = true;
  bool synchronous_cleanup_file = false;
  int update_metadata_of_open_files = 0;
  bool update_file_metadata_on_open = false;
  int64_t user_mode_file_cache_size = 0;
  bool user_mode_lock_first = false;
  int usn_journal_policy = 0;  // 0 to 2
  int worker_initial_stack_size = 0;
  bool zero_originator_buffer_before_mapping = false;
  bool docker_container_id_is_explicit = false;
};

}  // namespace tarn
