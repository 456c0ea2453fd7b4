// TarnCore: one entry of a directory at a time.
#include <algorithm>
#include <utility>

#include "ctlclass/tarn/handlers/information.h"
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr int kMostShortNameCharacters = 12;

// What programs of another age write for "*", "?" and ".".
std::u16string TranslateMask(std::u16string_view mask) {
  if (mask == u"<") return u"*.";
  std::u16string translated(mask);
  for (char16_t& c : translated) c = c == u'"' ? u'.' : c == u'<' ? u'*' : c == u'>' ? u'?' : c;
  return translated;
}

bool HasRoom(const TarnCallbacks::DirectoryRequest& request) {
  return request.name.size() * sizeof(char16_t) <= request.name_capacity;
}

}  // namespace

int TarnCore::EnumerateDirectory(TarnHandleRecord& record, DirectoryRequest* request) {
  TarnFile* directory = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (directory == nullptr || handle == nullptr) return SystemError::kOperationAborted;
  if (handle->is_invalidated) return DriverError::kHandleClosedByRename;
  TarnHandleListing& listing = handle->listing;

  if (listing.has_pending && !request->restart && request->mask == listing.request_mask) {
    request->name = listing.pending.name;
    request->short_name = listing.pending.short_name;
    request->information = listing.pending.information;
    listing.has_pending = !HasRoom(*request);
    return listing.has_pending ? int{SystemError::kMoreData} : 0;
  }
  listing.has_pending = false;
  if (request->mask != listing.request_mask || listing.mask.empty()) {
    listing.request_mask = request->mask;
    listing.mask =
        settings_.translate_dos_chars_in_enum_masks ? TranslateMask(request->mask) : listing.request_mask;
  }
  if (request->restart) listing.found_any = false;

  std::u16string& name = listing.name_room;
  name.assign(settings_.max_file_name_length + 1, 0);
  char16_t short_name[kMostShortNameCharacters + 1] = {};
  TarnEvents::Information found;
  found.name = {name.data(), settings_.max_file_name_length, 0};
  found.short_name = {short_name, kMostShortNameCharacters, 0};
  TarnEvents::Enumeration enumeration = {
      listing.mask.c_str(), request->on_disk_only, request->restart,
      static_cast<int32_t>(request->requested_info | RequestedInfo::kRealName), listing.context};
  if (settings_.use_short_file_names && request->wants_short_name)
    enumeration.requested_info |= RequestedInfo::kShortName;
  if (settings_.use_reparse_points) enumeration.requested_info |= RequestedInfo::kReparseTag;
  if (settings_.use_file_ids) enumeration.requested_info |= RequestedInfo::kFileId;

  Outcome outcome =
      HandleFileEvent(*directory, handle,
                      [&](TarnEventFile* about, int32_t* result_code) {
                        events_.FireEnumerateDirectory(about, &enumeration, &found, result_code);
                      },
                      {SystemError::kFileNotFound, SystemError::kNoMoreFiles});
  if (outcome.has_answers) listing.context = enumeration.context;
  listing.is_open = true;  // also one that failed may have left something in its context
  if (outcome.status != 0 || found.exists == 0) {
    int ended = listing.found_any ? SystemError::kNoMoreFiles : SystemError::kFileNotFound;
    CloseEnumeration(*directory, *handle);
    return outcome.status ? outcome.status : ended;
  }
  listing.found_any = true;

  request->name.assign(name, 0, std::clamp(found.name.length, 0, settings_.max_file_name_length));
  request->short_name.assign(short_name, std::clamp(found.short_name.length, 0, kMostShortNameCharacters));
  request->information = InformationFromEvent(found, settings_.use_reparse_points);
  listing.has_pending = !HasRoom(*request);
  if (listing.has_pending) listing.pending = *request;
  return listing.has_pending ? int{SystemError::kMoreData} : 0;
}

}  // namespace tarn
