// Locks on ranges of bytes, and control codes that the driver leaves to the application.
#include "drvsuplib/misc/nt_path.h"
#include "tarnapi/control.h"
#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

struct LockField {
  enum : size_t {
    kOperation = 24,
    kKey = 28,
    kFailsAtOnce = 32,
    kIsExclusive = 33,
    kLength = 64,
    kOffset = 80
  };
};
struct ControlField {
  enum : size_t { kCode = 24, kDeviceBytes = 92, kDevice = 96 };
};

struct LockOperation {
  enum : uint32_t { kLock = 1, kUnlock = 2, kUnlockAll = 3, kUnlockAllOfKey = 4 };
};

TarnControlCall ControlCallOf(const RequestRecord& record) {
  return {record.Get<uint32_t>(ControlField::kCode),      record.Pointer<const void>(RequestField::kBuffer),
          record.Get<uint32_t>(RequestField::kBytes),     record.Pointer<void>(RequestField::kMoreBuffer),
          record.Get<uint32_t>(RequestField::kMoreBytes), 0};
}

int AnswerControl(RequestRecord* record, const TarnControlCall& call, int status) {
  if (status != 0 && status != SystemError::kMoreData) return status;
  if (call.returned > call.output_size) return DriverError::kGeneralFailure;
  record->Set(RequestField::kMoreBytes, call.returned);
  return status;
}

}  // namespace

int TarnSupLockControl(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnFileRecord* file = record.File();
  TarnHandleRecord* handle = record.Handle();
  if (int error = CheckFile(file, handle)) return error;
  const uint32_t operation = record.Get<uint32_t>(LockField::kOperation);
  TarnLock lock;
  lock.is_whole = operation != LockOperation::kLock && operation != LockOperation::kUnlock;
  if (!lock.is_whole) {
    lock.offset = LoadLittle<int64_t>(record.Pointer<const uint8_t>(LockField::kOffset));
    lock.length = LoadLittle<int64_t>(record.Pointer<const uint8_t>(LockField::kLength));
  }
  lock.key = operation == LockOperation::kUnlockAll ? 0 : record.Get<uint32_t>(LockField::kKey);
  ServingRequest serving({file, handle});
  if (operation != LockOperation::kLock) return storage.Callbacks().UnlockFile(*file, handle, lock);
  lock.fails_immediately = record.Get<uint8_t>(LockField::kFailsAtOnce) != 0;
  lock.is_exclusive = record.Get<uint8_t>(LockField::kIsExclusive) != 0;
  return storage.Callbacks().LockFile(*file, handle, lock);
}

int TarnSupFsctl(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  TarnHandleRecord* handle = record.Handle();
  if (handle != nullptr && handle->is_closed_early) return SystemError::kOperationAborted;
  TarnControlCall call = ControlCallOf(record);
  // What the library told the driver comes back to it here.
  if (call.code == TarnControl::kMaxReadBlockSize || call.code == TarnControl::kMaxWriteBlockSize) {
    if (call.input_size < sizeof(uint32_t)) return SystemError::kInvalidParameter;
    auto size = LoadLittle<uint32_t>(static_cast<const uint8_t*>(call.input));
    (call.code == TarnControl::kMaxReadBlockSize ? storage.max_read_block : storage.max_write_block) = size;
    return 0;
  }
  ServingRequest serving({record.File(), handle});
  int status = storage.Callbacks().Fsctl(record.File(), handle, &call);
  return AnswerControl(&record, call, status);
}

int TarnSupIoctl(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  ServingRequest serving({});
  TarnControlCall call = ControlCallOf(record);
  std::u16string name(record.Text(ControlField::kDeviceBytes, ControlField::kDevice));
  std::u16string path = DsGetDosFilePathFromNtPath(name);
  int status = storage.Callbacks().Ioctl(path.empty() ? name : path, &call);
  return AnswerControl(&record, call, status);
}

}  // namespace tarn
