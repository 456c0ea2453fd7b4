// TarnCore: what every request handler does around its event.
#include <algorithm>
#include <utility>

#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "tarnapi/notifications.h"
#include "tarnconnect.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr int kNoEntry = -2;  // an errno, as applications may answer it

// Whose event the calling thread runs.
thread_local const TarnCore* event_of = nullptr;

class EventMark {
 public:
  explicit EventMark(const TarnCore& core) : outer_(std::exchange(event_of, &core)) {}
  ~EventMark() { event_of = outer_; }
  EventMark(const EventMark&) = delete;
  EventMark& operator=(const EventMark&) = delete;

 private:
  const TarnCore* const outer_;
};

}  // namespace

bool TarnCore::IsInEvent() const {
  return event_of == this;
}

void TarnCore::NotifyDriver(uint32_t action, const std::u16string& name) {
  (void)TarnStorageNameIoctl(volume_.StorageId(), action, name, false);
}

const char16_t* TarnCore::GetCurrentFileName() const {
  const TarnFile* file = current_file_.Get();
  return file ? file->name.c_str() : nullptr;
}

TarnCore::Outcome TarnCore::HandleEvent(const TarnFile* file, FunctionRef<void(int32_t*)> raise,
                                        std::initializer_list<int> not_errors) {
  if (file != nullptr || current_file_.Find() != nullptr) current_file_.Set(file);
  ClearEventError();
  Outcome outcome = {0, true};
  try {
    EventMark mark(*this);
    int32_t result_code = 0;
    raise(&result_code);
    int event_error = EventErrorCode();
    outcome.status = event_error == -1 ? SystemError::kInternalError
                     : event_error     ? event_error
                                       : result_code;
  } catch (ETarnConnectError* error) {
    outcome = {error->code ? error->code : int{SystemError::kInternalError}, false};  // it did fail
    delete error;
  } catch (...) {
    outcome = {SystemError::kInternalError, false};
  }
  if (outcome.status == kNoEntry) outcome.status = SystemError::kFileNotFound;  // names may be free then
  bool is_error = outcome.status != 0;
  for (int code : not_errors) is_error = is_error && outcome.status != code;
  if (is_error) SetErrorFromSystem(outcome.status);
  if (file != nullptr) current_file_.Set(nullptr);
  return outcome;
}

TarnCore::Outcome TarnCore::HandleFileEvent(TarnFile& file, TarnHandle* handle,
                                            FunctionRef<void(TarnEventFile*, int32_t*)> raise,
                                            std::initializer_list<int> not_errors) {
  TarnEventFile about;
  about.name = EventName(file.name);
  about.file_ref = reinterpret_cast<intptr_t>(&file);
  about.handle_ref = reinterpret_cast<intptr_t>(handle);
  const int64_t file_context = about.file_context = file.context;
  const int64_t handle_context = about.handle_context = handle ? handle->context.load() : 0;
  Outcome outcome = HandleEvent(
      &file, [&](int32_t* result_code) { raise(&about, result_code); }, not_errors);
  if (!outcome.has_answers) return outcome;
  // Events of one file run side by side: what this handler left alone another one may have changed.
  if (about.file_context != file_context) file.context = about.file_context;
  if (handle != nullptr && about.handle_context != handle_context) handle->context = about.handle_context;
  return outcome;
}

int TarnCore::RaiseOnFile(TarnFileRecord& record, TarnHandleRecord* handle_record, int no_open_handle,
                          FunctionRef<void(TarnEventFile*, int32_t*)> raise) {
  TarnFile* file = FileOf(record);
  TarnHandle* handle = HandleOf(handle_record);
  if (int error = CheckOpen(file, handle, no_open_handle)) return error;
  int status = HandleFileEvent(*file, handle, raise).status;
  if (status == SystemError::kFileInvalid) CheckStaleFile(file->name);
  return status;
}

int TarnCore::CutAnswer(int status, int32_t written, uint32_t size, uint32_t* returned) {
  const auto length = static_cast<uint32_t>(written);
  if (status == 0 && length > size) status = SetErrorFromSystem(SystemError::kMoreData);
  if (status == 0 || status == SystemError::kMoreData) *returned = std::min(length, size);
  return status;
}

int TarnCore::CheckOpen(const TarnFile* file, const TarnHandle* handle, int no_open_handle) {
  if (file == nullptr || file->open_count == 0) return no_open_handle;
  return handle != nullptr && handle->is_invalidated ? DriverError::kHandleClosedByRename : 0;
}

void TarnCore::CheckStaleFile(const std::u16string& name) {
  std::u16string real_name(settings_.max_file_name_length + 1, 0);
  char16_t short_name[13] = {};
  TarnEvents::Information information;
  information.name = {real_name.data(), static_cast<int32_t>(real_name.size()), 0};
  information.short_name = {short_name, 12, 0};
  Outcome outcome = HandleEvent(nullptr, [&](int32_t* result_code) {
    events_.FireGetFileInfo(name.c_str(), RequestedInfo::kAttributes, &information, result_code);
  });
  bool exists = outcome.status == 0 && outcome.has_answers && information.exists != 0;
  NotifyDriver(exists ? TarnChange::kExistsChanged : TarnChange::kRemoved, name);
}

}  // namespace tarn
