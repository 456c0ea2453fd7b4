// TarnCore: reparse points, which say that a file is something else, and the volume's object id.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"

namespace tarn {

int TarnCore::GetReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, void* buffer,
                              uint32_t* length) {
  auto data_length = static_cast<int32_t>(*length);
  int status =
      RaiseOnFile(file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireGetReparsePoint(about, buffer, &data_length, result_code);
      });
  *length = static_cast<uint32_t>(data_length);
  return status;
}

int TarnCore::GetReparsePointByName(std::u16string_view name, void* buffer, uint32_t* length) {
  std::u16string path(name);
  TarnEventFile about;
  about.name = path.c_str();  // also where events have none: no file is open whose context could say it
  auto data_length = static_cast<int32_t>(*length);
  int status = HandleEvent(nullptr, [&](int32_t* result_code) {
                 events_.FireGetReparsePoint(&about, buffer, &data_length, result_code);
               }).status;
  *length = static_cast<uint32_t>(data_length);
  return status;
}

int TarnCore::SetReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, uint32_t tag, const void* data,
                              uint32_t length) {
  return RaiseOnFile(
      file, handle, DriverError::kNoOpenHandle, [&](TarnEventFile* about, int32_t* result_code) {
        events_.FireSetReparsePoint(about, tag, data, static_cast<int32_t>(length), result_code);
      });
}

int TarnCore::DeleteReparsePoint(TarnFileRecord& file, TarnHandleRecord* handle, const void* data,
                                 uint32_t length) {
  return RaiseOnFile(file, handle, DriverError::kNoOpenHandle,
                     [&](TarnEventFile* about, int32_t* result_code) {
                       events_.FireDeleteReparsePoint(about, data, static_cast<int32_t>(length), result_code);
                     });
}

int TarnCore::SetObjectId(uint8_t* id, uint8_t* extended) {
  object_id_ = LoadLittle<uint64_t>(id);
  extended_object_id_ = LoadLittle<uint64_t>(extended);
  return HandleEvent(nullptr,
                     [&](int32_t* result_code) { events_.FireSetObjectId(id, extended, result_code); })
      .status;
}

int TarnCore::GetObjectId(uint8_t* id, uint8_t* extended) {
  StoreLittle(id, object_id_.load());
  StoreLittle(extended, extended_object_id_.load());
  return HandleEvent(nullptr,
                     [&](int32_t* result_code) { events_.FireGetObjectId(id, extended, result_code); })
      .status;
}

}  // namespace tarn
