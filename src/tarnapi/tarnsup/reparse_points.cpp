// Reparse points, and the volume's object id.
#include <algorithm>

#include "tarnapi/tarnsup/record.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

struct ObjectIdField {
  enum : size_t { kVolumeHandle = 8 };
};

// What all three requests on a reparse point check first.
int CheckReparse(const TarnStorage& storage, const RequestRecord& record) {
  if (int error = CheckFile(record.File(), record.Handle())) return error;
  return CheckEntry(storage, TarnEntry::kReparsePoints);
}

// The volume's requests may come without a handle.
int CheckVolumeHandle(const RequestRecord& record) {
  const auto* handle = record.Pointer<const TarnHandleRecord>(ObjectIdField::kVolumeHandle);
  return handle != nullptr && handle->is_closed_early ? SystemError::kOperationAborted : 0;
}

// The block of an object id: the id itself, then what else belongs to it. Of each the first eight bytes are kept.
struct ObjectId {
  static constexpr size_t kExtended = 16, kKept = 8, kSize = 64;
};

}  // namespace

int TarnSupGetReparsePoint(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  uint32_t length = record.Get<uint32_t>(RequestField::kBytes);
  int status = CheckReparse(storage, record);
  if (status == 0) {
    ServingRequest serving({record.File(), record.Handle()});
    uint32_t size = length;
    status = storage.Callbacks().GetReparsePoint(*record.File(), record.Handle(),
                                                 record.Pointer<void>(RequestField::kBuffer), &length);
    if (status == 0 && length > size) status = SystemError::kMoreData;
  }
  record.Set(RequestField::kBytes, status == 0 || status == SystemError::kMoreData ? length : 0u);
  return status;
}

int TarnSupSetReparsePoint(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckReparse(storage, record)) return error;
  const uint32_t length = record.Get<uint32_t>(RequestField::kBytes);
  const uint8_t* data = record.Pointer<const uint8_t>(RequestField::kBuffer);
  if (length < sizeof(uint32_t)) return SystemError::kInvalidParameter;
  ServingRequest serving({record.File(), record.Handle()});
  return storage.Callbacks().SetReparsePoint(*record.File(), record.Handle(), LoadLittle<uint32_t>(data),
                                             data, length);
}

int TarnSupDeleteReparsePoint(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckReparse(storage, record)) return error;
  ServingRequest serving({record.File(), record.Handle()});
  return storage.Callbacks().DeleteReparsePoint(*record.File(), record.Handle(),
                                                record.Pointer<const void>(RequestField::kBuffer),
                                                record.Get<uint32_t>(RequestField::kBytes));
}

int TarnSupSetObjectId(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckVolumeHandle(record)) return error;
  ServingRequest serving({});
  uint8_t* block = record.Pointer<uint8_t>(RequestField::kBuffer);
  return storage.Callbacks().SetObjectId(block, block + ObjectId::kExtended);
}

int TarnSupGetObjectId(TarnStorage& storage, uint8_t* bytes) {
  RequestRecord record(bytes);
  if (int error = CheckVolumeHandle(record)) return error;
  if (int error = CheckEntry(storage, TarnEntry::kGetObjectId)) return error;
  ServingRequest serving({});
  uint8_t* block = record.Pointer<uint8_t>(RequestField::kBuffer);
  std::fill_n(block, ObjectId::kSize, uint8_t{0});
  return storage.Callbacks().GetObjectId(block, block + ObjectId::kExtended);
}

}  // namespace tarn
