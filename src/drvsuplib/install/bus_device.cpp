#include "drvsuplib/install/bus_device.h"

#include <vector>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/device_instances.h"
#include "drvsuplib/install/driver.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/inf.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "netlib/base/bytes/endian.h"
#include "platform/modules/devices.h"
#include "platform/modules/loaded_module.h"
#include "platform/setup/devices.h"
#include "platform/system/machine_lock.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::DeviceInfo;
using platform::ServiceState;
using platform::SystemError;

namespace {

constexpr std::u16string_view kBusHardwareId = u"root\\merrowbysoftworks_virtual_pnp_bus";
constexpr std::u16string_view kRefusedClass = u"{4d36e97d-e325-11ce-bfc1-08002be10318}";

struct SetupFunctions : platform::LoadedModule {
  SetupFunctions() : LoadedModule("setupapi.dll") {}
  ~SetupFunctions() { Unload(); }
  platform::LoadedFunction<platform::SetupUninstallOEMInfW, 0> UninstallInf{this, "SetupUninstallOEMInfW"};
};

bool Succeeded(int error, const char* callee, const std::u16string& subject) {
  if (error == 0) return true;
  DsLogCallFailure(callee, error, DsLogFormat("%S", subject.c_str()));
  return Fail(error);
}

// What the INF says about the device and its driver.
struct InfDevice {
  platform::Guid device_class = {};
  std::u16string class_name;
  std::u16string service;
  std::u16string hardware_id;
};

bool ReadDevice(const std::u16string& inf, InfDevice* device) {
  return Succeeded(platform::SetupDiGetINFClass(inf, &device->device_class, &device->class_name),
                   "SetupDiGetINFClass", inf) &&
         DsGetInfDeviceServiceName(inf, &device->service) &&
         DsGetInfDeviceHardwareId(inf, &device->hardware_id);
}

bool IsNewDriver(const std::u16string& inf, const std::u16string& service, bool overwrite) {
  std::u16string binary, source, installed;
  const bool has_both = DsGetInfDeviceServiceParameters(inf, nullptr, nullptr, &binary) &&
                        DsGetInfSourceName(inf, binary, &source) &&
                        DsGetServiceImageName(service, &installed);
  return !has_both || DsIsReplacementFor(installed, source, overwrite);
}

// One device for each product that uses the bus.
bool CreateMissingDevices(const DeviceKind& kind, const InfDevice& device, const std::u16string& product,
                          std::u16string* last_created) {
  uint32_t devices = 0, claims = 0;
  if (!DsGetDeviceInstancesCount(kind, &devices)) devices = 0;
  if (!DsGetDriverInstallationGuidCount(device.service, &claims)) claims = 0;
  if (!DsDoesDriverInstallationGuidExist(device.service, product)) ++claims;
  for (; devices < claims; ++devices)
    if (!DsCreateDeviceInstance(kind, device.class_name, last_created)) return false;
  return true;
}

bool InstallDevices(const std::u16string& inf, const InfDevice& device, const std::u16string& product,
                    bool overwrite, bool* restart, std::u16string* last_created) {
  const DeviceKind kind = {device.hardware_id, &device.device_class};
  bool exists = false;
  platform::ServiceStatus status;
  if (!DsGetServiceStatus(device.service, &exists, &status)) {
    if (platform::GetLastError() == SystemError::kNotEnoughMemory) return false;
    exists = false;
  }
  const bool updates = !exists || IsNewDriver(inf, device.service, overwrite);
  if (!CreateMissingDevices(kind, device, product, last_created)) return false;
  const bool runs = exists && status.state == ServiceState::kRunning && DsAreDeviceInstancesStarted(kind);
  if (updates || !runs) {
    const bool updated = DsUpdateDriverForPlugAndPlayDevices(device.hardware_id, inf, updates, restart);
    if (!updated && platform::GetLastError() != SystemError::kNoMoreItems) return false;
    if (exists) *restart = true;
  }
  (void)!DsSetDriverInstallationGuid(device.service, product);
  return true;
}

bool DsInstallPnPInfDevice(const std::u16string& inf, const std::u16string& product, bool overwrite,
                           bool* restart) {
  platform::MachineLock lock;
  InfDevice device;
  if (!ReadDevice(inf, &device)) return false;
  std::u16string created;
  if (InstallDevices(inf, device, product, overwrite, restart, &created)) return true;
  const int error = platform::GetLastError();
  if (!created.empty())
    (void)!DsDestroyDeviceInstance({device.hardware_id, &device.device_class}, created, restart);
  return Fail(error);
}

// The same product's claims under the names of its older versions.
void RemoveOlderClaims(const std::u16string& service, const std::u16string& product) {
  auto behind_hyphen = [](std::u16string_view text) {
    const size_t hyphen = text.find(u'-');
    return hyphen == text.npos ? std::u16string_view() : text.substr(hyphen + 1);
  };
  const std::u16string_view guid = behind_hyphen(product);
  if (guid.empty()) return;
  const std::u16string key = DsComposeServiceKeyPath(service),
                       own = DsComposeInstallationGuidValueName(product);
  std::u16string name;
  platform::RegistryValue value;
  for (int i = 0; platform::RegistryEnumValue(key, i, &name, &value) == 0;) {
    const bool is_older =
        DsIsInstallationGuidValueName(name) && value.type == platform::RegistryType::kNumber &&
        !platform::EqualsIgnoreCase(name, own) && behind_hyphen(behind_hyphen(name)) == guid;
    if (!is_older || platform::RegistryDeleteValue(key, name) != 0) ++i;
  }
}

void RemoveDriver(const std::u16string& inf, const std::u16string& service, bool* restart) {
  InfDevice device;
  if (ReadDevice(inf, &device))
    DsDestroyAllDeviceInstances({device.hardware_id, &device.device_class}, restart);
  std::u16string copy;
  if (DsGetInstalledInfFileNameByInf(inf, &copy)) {
    constexpr uint32_t kForce = 1;
    SetupFunctions setupapi;
    const std::u16string name(DsGetFilePart(copy));
    if (!setupapi.Load() || !setupapi.UninstallInf(name.c_str(), kForce, nullptr))
      DsLogCallFailure("SetupUninstallOEMInf");
  }
  if (!DsiUninstallDriver(service, {}, nullptr, restart) &&
      platform::GetLastError() != platform::ServiceError::kDoesNotExist)
    *restart = true;
}

bool DsUninstallPnPInfDevice(const std::u16string& inf, const std::u16string& product,
                             bool remove_older_claims, bool remove_device, bool* restart) {
  platform::MachineLock lock;
  std::u16string service;
  if (!DsGetInfDeviceServiceName(inf, &service)) return false;
  if (remove_older_claims) RemoveOlderClaims(service, product);
  if (!remove_device) return true;
  (void)!DsDeleteDriverInstallationGuid(service, product);
  if (!DsDoesDriverInstallationGuidExist(service, product, ClaimOf::kOthers))
    RemoveDriver(inf, service, restart);
  return true;
}

// Whether devices of this INF are the installer's business here.
enum class Guard { kGoOn, kNothingToDo, kRefused };
Guard CheckInf(const std::u16string& inf) {
  if (DsIsInContainer()) return Guard::kNothingToDo;
  std::u16string device_class;
  if (DsIsProcessUnderWoW()) {
    platform::SetLastError(kWrongProcessKind);
  } else if (!DsGetInfDeviceClass(inf, &device_class)) {
    DsLogCallFailure("DsGetInfDeviceClass");
  } else if (device_class == kRefusedClass) {
    platform::SetLastError(NetworkError::kBadDevice);
  } else {
    return Guard::kGoOn;
  }
  return Guard::kRefused;
}

// What a very old bus has to be sent once: the record of a storage without data and name.
void CreateStorageOn(const std::u16string& bus_path) {
  constexpr uint32_t kCreateStorage = 0x2A2004, kDeviceType = 0x8007, kSectorSize = 512;
  constexpr uint16_t kCharacteristics = 1;
  uint8_t record[32] = {};
  StoreLittle(record, kDeviceType);
  StoreLittle(record + 4, kCharacteristics);
  StoreLittle(record + 8, kSectorSize);
  uint32_t index = 0;
  const platform::DeviceHandle bus = platform::OpenDevice(bus_path.c_str());
  if (bus == platform::kNoDevice ||
      !platform::DeviceIoControl(bus, kCreateStorage, record, sizeof record, &index, sizeof index))
    DsLogCallFailure("DeviceIoControl");
  platform::CloseDevice(bus);
}

}  // namespace

bool DsInstallInfDevice(const std::u16string& inf, const std::u16string& product, bool overwrite,
                        bool* restart) {
  const Guard guard = CheckInf(inf);
  if (guard != Guard::kGoOn) return guard == Guard::kNothingToDo;
  return DsInstallPnPInfDevice(inf, product, overwrite, restart);
}

bool DsUninstallInfDevice(const std::u16string& inf, const std::u16string& product, bool remove_older_claims,
                          bool remove_device, bool* restart) {
  const Guard guard = CheckInf(inf);
  if (guard != Guard::kGoOn) return guard == Guard::kNothingToDo;
  return DsUninstallPnPInfDevice(inf, product, remove_older_claims, remove_device, restart);
}

bool DsCreatePnpBusDevice(const std::u16string& product) {
  constexpr uint64_t kHighOfFirstVersion = 0x00010000, kFirstGoodLow = 4;
  std::u16string inf, service, file;
  if (!DsGetInstalledInfFileNameByHardwareId(kBusHardwareId, &inf)) return true;
  if (!DsGetInfDeviceServiceName(inf, &service)) return DsLogError(platform::GetLastError()), false;
  if (DsDoesDriverInstallationGuidExist(service, product, ClaimOf::kOthers)) return true;
  bool exists = false;
  platform::ServiceStatus status;
  if (!DsGetServiceStatus(service, &exists, &status) || !exists || status.state != ServiceState::kRunning)
    return true;
  uint64_t version = 0;
  if (!DsGetServiceImageName(service, &file) || !DsGetFileVersion(file, &version))
    return DsLogError(platform::GetLastError()), false;
  if (version >> 32 > kHighOfFirstVersion || (version & 0xFFFFFFFF) >= kFirstGoodLow) return true;
  for (const DeviceInfo& device : platform::ListDevices(nullptr)) {
    const std::u16string bus_path = platform::InterfacePath(device, platform::kBusInterface);
    if (!bus_path.empty()) CreateStorageOn(bus_path);
  }
  return true;
}

}  // namespace tarn
