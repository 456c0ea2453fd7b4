#include "tarnapi/routing.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "tarnapi/control.h"
#include "tarnapi/storage.h"

namespace tarn {

using platform::SystemError;

namespace {

// The driver writes to the file too, where that is allowed.
platform::DeviceHandle OpenRealFile(const std::u16string& path, platform::Disposition disposition) {
  platform::File real;
  int error = 0;
  for (unsigned access : {platform::FileAccess::kReadWrite, platform::FileAccess::kRead}) {
    error = platform::CreateFile(path.c_str(), {.access = access, .disposition = disposition}, &real);
    if (error != SystemError::kAccessDenied) break;
  }
  if (error == 0) return platform::AddFileHandle(std::move(real));
  DsLogCallFailure("CreateFile", error);
  platform::SetLastError(error);
  return platform::kNoDevice;
}

// Some requests that stay with the application bring others with them.
uint32_t RoutingFlags(int32_t flags) {
  constexpr uint32_t kTogether = 0xE0;
  auto bits = static_cast<uint32_t>(flags);
  return bits & TarnCreateResult::kServedHere ? bits | kTogether : bits;
}

}  // namespace

bool TarnRouteToFile(const TarnFileRecord& file, const std::u16string& path, int32_t flags) {
  TarnCreateResult* creating = TarnCurrent().creating;
  if (file.open_count != 0) return Fail(SystemError::kBusy);
  if (flags < 0) return Fail(SystemError::kInvalidParameter);
  if (file.attributes & FileAttribute::kDirectory) return Fail(SystemError::kNotSupported);
  if (creating == nullptr || creating->IsRouted()) return Fail(DriverError::kNotInitialized);
  platform::DeviceHandle handle = OpenRealFile(path, platform::Disposition::kOpenAlways);
  if (handle == platform::kNoDevice) return false;
  creating->routed_handle = handle;
  creating->routing_flags = RoutingFlags(flags);
  return true;
}

bool TarnPassFileHandle(uint32_t storage, const std::u16string& path, int32_t flags) {
  if (flags < 0) return Fail(SystemError::kInvalidParameter);
  platform::DeviceHandle handle = OpenRealFile(path, platform::Disposition::kOpenExisting);
  if (handle == platform::kNoDevice) return false;
  uint8_t record[16] = {};
  StoreLittle(record, handle);
  StoreLittle(record + 8, RoutingFlags(flags));
  bool sent = StorLibStorageDeviceIoControl(storage, TarnControl::kPassFileHandle, record, sizeof record);
  platform::CloseDevice(handle);
  return sent;
}

}  // namespace tarn
