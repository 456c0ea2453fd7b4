#include "tarnapi/control.h"

#include <cstring>
#include <mutex>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/event_log_switch.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/ntdll.h"
#include "platform/errors.h"
#include "platform/system/volume_signature.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr size_t kMostNameCharacters = 254;  // with "\\.\" and the terminator it fits 260
constexpr uint32_t kSignatureLength = sizeof platform::kVolumeSignature - 1;

std::mutex service_mutex;  // guards service_name
std::u16string service_name;

bool IsOurSignature(const char* answer, uint32_t length) {
  return length == kSignatureLength && std::memcmp(answer, platform::kVolumeSignature, length) == 0;
}

bool CheckSignature(bool answered, const char* answer, uint32_t length) {
  if (answered && IsOurSignature(answer, length)) return true;
  int error = answered ? SystemError::kInvalidFunction : platform::GetLastError();
  bool is_foreign = error == SystemError::kInvalidFunction || error == SystemError::kInvalidParameter;
  platform::SetLastError(is_foreign ? DriverError::kNotOurVolume : error);
  return false;
}

}  // namespace

void TarnSetServiceName(std::u16string name) {
  std::lock_guard lock(service_mutex);
  service_name = std::move(name);
}

std::u16string TarnServiceName() {
  std::lock_guard lock(service_mutex);
  return service_name;
}

bool TarnDriverControlIoctl(const std::u16string& service, uint32_t code, void* input, uint32_t input_size,
                            void* output, uint32_t output_size) {
  if (service.empty()) {
    platform::SetLastError(DriverError::kNotInitialized);
    DsLogWrite(platform::EventType::kError, DsLogFormat("Empty service name, IOCTL=0x%x", code));
    return false;
  }
  if (service.size() > kMostNameCharacters) {
    constexpr int kError = SystemError::kMoreData;
    DsLogWrite(platform::EventType::kError,
               DsLogFormat("Failed to compose control device name, error=%d", kError));
    return Fail(kError);
  }
  const std::u16string path = u"\\\\.\\" + service;
  platform::DeviceHandle device = platform::OpenDevice(path.c_str());
  if (device == platform::kNoDevice) {
    DsLogWrite(platform::EventType::kError, DsLogFormat("Failed to open driver device '%S', error=%d",
                                                        path.c_str(), platform::GetLastError()));
    return false;
  }
  bool sent = platform::DeviceIoControl(device, code, input, input_size, output, output_size);
  if (!sent)
    DsLogCallFailure("DeviceIoControl", kLastError, platform::ErrorMessage(platform::GetLastError()));
  platform::CloseDevice(device);
  return sent;
}

bool TarnGetDriverVersion(const std::u16string& service, uint64_t* version) {
  return TarnDriverControlIoctl(service, TarnControl::kDriverVersion, nullptr, 0, version, sizeof *version);
}

bool TarnGetWriteMemoryLimits(TarnWriteMemoryLimits* limits) {
  *limits = {0, 0, 0};
  return TarnDriverControlIoctl(TarnServiceName(), TarnControl::kGetWriteMemoryLimits, nullptr, 0, limits,
                                sizeof *limits);
}

bool TarnSetWriteMemoryLimits(TarnWriteMemoryLimits limits) {
  return TarnDriverControlIoctl(TarnServiceName(), TarnControl::kSetWriteMemoryLimits, &limits,
                                sizeof limits);
}

bool TarnSetLoggingEnabled(bool enabled) {
  if (int error = EvtLogSetEnabled(enabled)) return platform::SetLastError(error), false;
  uint32_t value = enabled;
  bool sent = TarnDriverControlIoctl(TarnServiceName(), TarnControl::kDriverLogging, &value, sizeof value);
  if (sent || platform::GetLastError() == DriverError::kNotInitialized) EvtLogForgetSwitch();
  return sent;
}

bool TarnReadyToUninstall(const std::u16string& service) {
  return TarnDriverControlIoctl(service, TarnControl::kReadyToUninstall);
}

bool TarnNotifyInstallationCompleted() {
  return TarnDriverControlIoctl(TarnServiceName(), TarnControl::kInstallationCompleted) ||
         platform::GetLastError() == SystemError::kFileNotFound;
}

bool TarnSetStorageFeature(uint32_t storage, TarnFeature feature, bool on) {
  return StorLibSend(storage, on ? TarnControl::kFeatureOn : TarnControl::kFeatureOff,
                     static_cast<uint32_t>(feature));
}

bool TarnGetFileCacheMode(uint32_t storage, uint32_t* mode) {
  return StorLibQuery(storage, TarnControl::kGetFileCacheMode, mode);
}

bool TarnIsStorageVolumeReady(uint32_t storage) {
  char answer[64];
  uint32_t length = 0;
  bool answered = StorLibStorageDeviceIoControl(storage, TarnControl::kSignature, nullptr, 0, answer,
                                                sizeof answer, &length);
  return CheckSignature(answered, answer, length);
}

bool TarnIsTarnVolume(std::u16string_view path) {
  std::u16string name = StorLibMakeNtPath(path);
  platform::DeviceHandle volume = name.empty() ? platform::kNoDevice : StorLibOpenNtPath(name);
  if (volume == platform::kNoDevice) return false;
  char answer[64];
  uint32_t length = 0;
  bool answered =
      platform::DeviceIoControl(volume, TarnControl::kSignature, nullptr, 0, answer, sizeof answer, &length);
  bool is_ours = CheckSignature(answered, answer, length);
  NtdllClose(volume);
  return is_ours;
}

}  // namespace tarn
