#include "tarnapi/routing.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "tarnapi/control.h"
#include "tarnapi/storage.h"

namespace tarn {

using platform::SystemError;

namespace {

// For reading alone: a driver that has to write opens the file again.
platform::DeviceHandle OpenRealFile(const std::u16string& path, const platform::FileOptions& options,
                                    const char* caller = __builtin_FUNCTION()) {
  platform::File real;
  int error = platform::CreateFile(path.c_str(), options, &real);
  if (error == 0) return platform::AddFileHandle(std::move(real));
  DsLogCallFailure("CreateFile", error, {}, caller);
  platform::SetLastError(error);
  return platform::kNoDevice;
}

// The open that the calling thread serves; null when it was routed already.
TarnCreateResult* UnroutedOpen() {
  TarnCreateResult* creating = TarnCurrent().creating;
  return creating && !creating->IsRouted() ? creating : nullptr;
}

// Some requests that stay with the application bring others with them.
uint32_t RoutingFlags(int32_t flags) {
  constexpr uint32_t kTogether = 0xE0;
  auto bits = static_cast<uint32_t>(flags);
  return bits & TarnCreateResult::kServedHere ? bits | kTogether : bits;
}

}  // namespace

bool TarnRouteToFile(const TarnFileRecord& file, const std::u16string& path, int32_t flags) {
  if (file.open_count != 0) return Fail(SystemError::kBusy);
  if (flags < 0) return Fail(SystemError::kInvalidParameter);
  if (file.attributes & FileAttribute::kDirectory) return Fail(SystemError::kNotSupported);
  TarnCreateResult* creating = UnroutedOpen();
  if (creating == nullptr) return Fail(DriverError::kNotInitialized);
  const uint32_t kept_flags = RoutingFlags(flags);
  if (creating->is_question && !(kept_flags & TarnCreateResult::kServedHere)) return Fail(SystemError::kBusy);
  platform::DeviceHandle handle = OpenRealFile(path, {.disposition = platform::Disposition::kOpenAlways});
  if (handle == platform::kNoDevice) return false;
  creating->routed_handle = handle;
  creating->routing_flags = kept_flags;
  return true;
}

bool TarnGetRoutingFlags(uint32_t* flags) {
  const TarnCreateResult* creating = TarnCurrent().creating;
  if (creating == nullptr || !creating->IsRouted()) return false;
  *flags = creating->routing_flags;
  return true;
}

bool TarnSetRouteData(const TarnFileRecord& file, const TarnFileInformation& information) {
  if (file.is_root) return Fail(SystemError::kInvalidParameter);
  if (file.open_count != 0) return Fail(SystemError::kBusy);
  TarnCreateResult* creating = UnroutedOpen();
  if (creating == nullptr) return Fail(DriverError::kNotInitialized);
  creating->information = information;
  return true;
}

bool TarnPassFileHandle(uint32_t storage, const std::u16string& path, int32_t flags) {
  if (flags < 0) return Fail(SystemError::kInvalidParameter);
  platform::DeviceHandle handle = OpenRealFile(path, {.folders_too = true});
  if (handle == platform::kNoDevice) return false;
  uint8_t record[16] = {};
  StoreLittle(record, handle);
  StoreLittle(record + 8, RoutingFlags(flags));
  bool sent = StorLibStorageDeviceIoControl(storage, TarnControl::kPassFileHandle, record, sizeof record);
  platform::CloseDevice(handle);
  return sent;
}

}  // namespace tarn
