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

// kMoreData when there is no room for the name.
int Answer(const TarnCallbacks::DirectoryRequest& found, TarnCallbacks::DirectoryRequest* request) {
  request->name = found.name;
  request->short_name = found.short_name;
  request->information = found.information;
  return found.name.size() * sizeof(char16_t) <= request->name_capacity ? 0 : int{SystemError::kMoreData};
}

}  // namespace

int TarnCore::EnumerateDirectory(TarnHandleRecord& record, DirectoryRequest* request) {
  TarnFile* directory = FileOf(record.file);
  TarnHandle* handle = HandleOf(&record);
  if (directory == nullptr || handle == nullptr) return SystemError::kOperationAborted;
  if (handle->is_invalidated) return DriverError::kHandleClosedByRename;
  TarnHandleListing& listing = handle->listing;

  if (listing.has_pending && !request->restart && request->mask == listing.request_mask) {
    int status = Answer(listing.pending, request);
    listing.has_pending = status != 0;
    return status;
  }
  listing.has_pending = false;
  if (request->mask != listing.request_mask || listing.mask.empty()) {
    listing.request_mask = request->mask;
    listing.mask =
        settings_.translate_dos_chars_in_enum_masks ? TranslateMask(request->mask) : listing.request_mask;
  }
  if (request->restart) listing.found_any = false;

  std::u16string name(settings_.max_file_name_length + 1, 0);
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

  DirectoryRequest answer;
  answer.name.assign(name, 0, std::clamp(found.name.length, 0, settings_.max_file_name_length));
  answer.short_name.assign(short_name, std::clamp(found.short_name.length, 0, kMostShortNameCharacters));
  answer.information = InformationFromEvent(found, settings_.use_reparse_points);
  int status = Answer(answer, request);
  listing.has_pending = status != 0;
  if (listing.has_pending) listing.pending = std::move(answer);
  return status;
}

}  // namespace tarn
