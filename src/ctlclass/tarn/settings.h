// The virtual volume's properties and settings with their defaults. tarn_settings.cpp and tarn_properties.cpp say how the
// application reaches each and when it may change.
#pragma once

#include <cstdint>
#include <string>

#include "platform/guid.h"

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

  // Settings of `Config` that the request handlers read; the others stand beside their table.
  bool fast_rename_move = false;
  bool fire_set_file_size_on_write = true;
  bool implicit_attribute_updates = true;
  bool omit_event_filenames = false;
  bool translate_dos_chars_in_enum_masks = true;
  bool update_file_metadata_on_open = false;
};

}  // namespace tarn
