// TarnCore: what a name leads to.
#include "ctlclass/tarn/handlers/information.h"

#include <algorithm>
#include <memory>

#include "ctlclass/tarn/tarn_core.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

TarnFileInformation InformationFromEvent(const TarnEvents::Information& from, bool with_reparse_tag) {
  TarnFileInformation to;
  to.creation_time = from.times.creation;
  to.last_access_time = from.times.last_access;
  to.last_write_time = from.times.last_write;
  to.change_time = from.times.change;
  to.size = from.size;
  to.allocation_size = from.allocation_size;
  to.file_id = from.file_id;
  to.attributes = static_cast<uint32_t>(from.attributes);
  to.link_count = static_cast<uint32_t>(from.hard_link_count);
  if (with_reparse_tag) to.reparse_tag = static_cast<uint32_t>(from.reparse_tag);
  if (from.ea_size >= 0) to.ea_size = static_cast<uint32_t>(from.ea_size);
  return to;
}

int TarnCore::GetFileInfo(std::u16string_view name, NameRequest* names, TarnFileInformation* information) {
  constexpr int kMostNameCharacters = 32767, kUsualNameCharacters = 260, kMostShortNameCharacters = 12;
  int capacity = names->wants_real_name ? static_cast<int>(names->real_name_capacity) : kMostNameCharacters;
  std::u16string path(name);
  char16_t usual_room[kUsualNameCharacters + 1];
  std::unique_ptr<char16_t[]> large_room;
  if (capacity > kUsualNameCharacters) large_room = std::make_unique_for_overwrite<char16_t[]>(capacity + 1);
  char16_t* real_name = large_room ? large_room.get() : usual_room;
  real_name[0] = 0;
  char16_t short_name[kMostShortNameCharacters + 1] = {};
  TarnEvents::Information found;
  found.name = {real_name, capacity, 0};
  found.short_name = {short_name, kMostShortNameCharacters, 0};

  int32_t wanted = RequestedInfo::kTimes | RequestedInfo::kSizes | RequestedInfo::kAttributes;
  if (settings_.use_reparse_points) wanted |= RequestedInfo::kReparseTag;
  if (settings_.use_file_ids) wanted |= RequestedInfo::kFileId;
  if (settings_.use_short_file_names && names->wants_short_name) wanted |= RequestedInfo::kShortName;
  if (names->wants_real_name) wanted |= RequestedInfo::kRealName;
  if (settings_.use_extended_attributes && names->wants_ea_size) wanted |= RequestedInfo::kEaSize;

  Outcome outcome = HandleEvent(
      nullptr,
      [&](int32_t* result_code) { events_.FireGetFileInfo(path.c_str(), wanted, &found, result_code); },
      {SystemError::kFileNotFound});
  if (outcome.status != 0) return outcome.status;
  if (found.exists == 0) return SystemError::kFileNotFound;
  *information = InformationFromEvent(found, settings_.use_reparse_points);
  names->owner = found.owner;
  names->real_name.assign(real_name, std::clamp(found.name.length, 0, capacity));
  names->short_name.assign(short_name, std::clamp(found.short_name.length, 0, kMostShortNameCharacters));
  return 0;
}

}  // namespace tarn
