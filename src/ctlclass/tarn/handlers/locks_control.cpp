// TarnCore: byte-range locks, and control codes that only the application knows.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

TarnEvents::Lock EventLock(const TarnLock& lock) {
  TarnEvents::Lock event;
  if (!lock.is_whole) event.offset = lock.offset, event.length = lock.length;
  event.key = static_cast<int32_t>(lock.key);
  event.is_exclusive = lock.is_exclusive;
  event.fails_immediately = lock.fails_immediately;
  return event;
}

TarnEvents::Control EventControl(const TarnControlCall& call) {
  return {static_cast<int32_t>(call.code),        call.input,
          static_cast<int32_t>(call.input_size),  call.output,
          static_cast<int32_t>(call.output_size), 0};
}

}  // namespace

int TarnCore::LockFile(TarnFileRecord& file, TarnHandleRecord* handle, const TarnLock& lock) {
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireLockFile(about, EventLock(lock), result_code);
                     });
}

int TarnCore::UnlockFile(TarnFileRecord& file, TarnHandleRecord* handle, const TarnLock& lock) {
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireUnlockFile(about, EventLock(lock), result_code);
                     });
}

// A code that the application doesn't answer is unknown: its result starts so.
int TarnCore::Fsctl(TarnFileRecord* record, TarnHandleRecord* handle_record, TarnControlCall* call) {
  TarnFile* file = record ? FileOf(*record) : nullptr;
  if (record != nullptr && file == nullptr) return DriverError::kNoOpenHandle;  // not the volume's business
  TarnHandle* handle = HandleOf(handle_record);
  if (handle != nullptr && handle->is_invalidated) return DriverError::kHandleClosedByRename;
  TarnEventFile about;
  if (file != nullptr) {
    about.name = EventName(file->name);
    about.file_context = file->context;
  }
  TarnEvents::Control control = EventControl(*call);
  int status = HandleEvent(file, [&](int32_t* result_code) {
                 *result_code = SystemError::kInvalidFunction;
                 events_.FireFsctl(about, &control, result_code);
               }).status;
  call->returned = static_cast<uint32_t>(control.bytes_returned);
  if (status == SystemError::kFileInvalid && file != nullptr) CheckStaleFile(file->name);
  return status;
}

int TarnCore::Ioctl(const std::u16string& name, TarnControlCall* call) {
  TarnEvents::Control control = EventControl(*call);
  Outcome outcome = HandleEvent(nullptr, [&](int32_t* result_code) {
    *result_code = SystemError::kInvalidFunction;
    events_.FireIoctl(name.c_str(), &control, result_code);
  });
  if (outcome.has_answers) call->returned = static_cast<uint32_t>(control.bytes_returned);
  return outcome.status;
}

}  // namespace tarn
