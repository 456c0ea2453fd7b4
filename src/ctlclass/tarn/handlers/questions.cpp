// TarnCore: events that no request asked for.
#include <algorithm>

#include "ctlclass/tarn/tarn_core.h"
#include "platform/errors.h"
#include "tarnconnect.h"

namespace tarn {

using platform::SystemError;

int TarnCore::CheckDirectory(const std::u16string& path) {
  std::u16string name(settings_.max_file_name_length + 1, 0);
  TarnEvents::Information found;
  found.name = {name.data(), settings_.max_file_name_length, 0};
  int status = HandleEvent(nullptr, [&](int32_t* result_code) {
                 events_.FireGetFileInfo(path.c_str(), RequestedInfo::kAttributes, &found, result_code);
               }).status;
  if (status != 0) return status;
  bool is_directory = found.exists != 0 && (found.attributes & FileAttribute::kDirectory);
  return is_directory ? 0 : int{SystemError::kInvalidParameter};
}

int TarnCore::ForEachEntry(const std::u16string& directory, const std::u16string& mask,
                           FunctionRef<int(const std::u16string&)> take) {
  TarnEventFile about;
  about.name = directory.c_str();
  TarnEvents::Enumeration enumeration = {mask.c_str(), false, true, RequestedInfo::kRealName, 0};
  std::u16string name(settings_.max_file_name_length + 1, 0);
  int error = 0;
  while (error == 0) {
    TarnEvents::Information found;
    found.name = {name.data(), settings_.max_file_name_length, 0};
    error = HandleEvent(nullptr,
                        [&](int32_t* result_code) {
                          events_.FireEnumerateDirectory(&about, &enumeration, &found, result_code);
                        },
                        {SystemError::kFileNotFound, SystemError::kNoMoreFiles})
                .status;
    if (error == SystemError::kFileNotFound || error == SystemError::kNoMoreFiles) error = found.exists = 0;
    if (error != 0 || found.exists == 0) break;
    enumeration.restart = false;
    std::u16string entry(name, 0, std::clamp(found.name.length, 0, settings_.max_file_name_length));
    if (entry != u"." && entry != u"..") error = take(entry);
  }
  if (enumeration.context != 0)
    HandleEvent(nullptr, [&](int32_t* result_code) {
      events_.FireCloseDirectoryEnumeration(&about, enumeration.context, result_code);
    });
  return error;
}

void TarnCore::RaiseEjected(int32_t* result, FunctionRef<bool()> is_destroyed) {
  ClearEventError();
  int status = 0;
  try {
    events_.FireEjected(result);
    if (is_destroyed()) return;
    int event_error = EventErrorCode();
    status = event_error == -1 ? SystemError::kInternalError : event_error ? event_error : *result;
  } catch (ETarnConnectError* error) {
    status = error->code;
    delete error;
  } catch (...) {
    status = SystemError::kInternalError;
  }
  if (status != 0 && !is_destroyed()) SetErrorFromSystem(status);
}

}  // namespace tarn
