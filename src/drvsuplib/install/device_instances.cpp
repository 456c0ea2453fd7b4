#include "drvsuplib/install/device_instances.h"

#include <algorithm>
#include <vector>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/driver.h"
#include "drvsuplib/misc/log.h"
#include "platform/modules/loaded_module.h"
#include "platform/setup/devices.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::DeviceInfo;
using platform::SystemError;

namespace {

struct NewDeviceFunctions : platform::LoadedModule {
  NewDeviceFunctions() : LoadedModule("newdev.dll") {}
  ~NewDeviceFunctions() { Unload(); }
  platform::LoadedFunction<platform::UpdateDriverForPlugAndPlayDevicesW, 0> UpdateDriver{
      this, "UpdateDriverForPlugAndPlayDevicesW"};
};

bool Installed(int error, const std::u16string& subject) {
  if (error == 0) return true;
  DsLogCallFailure("SetupDiCallClassInstaller", error, DsLogFormat("%S", subject.c_str()));
  return Fail(error);
}

std::vector<DeviceInfo> DsEnumDeviceByHardwareId(const DeviceKind& kind) {
  std::vector<DeviceInfo> devices = platform::ListDevices(kind.device_class);
  std::erase_if(devices, [&](const DeviceInfo& device) {
    return device.hardware_ids.empty() ||
           !platform::EqualsIgnoreCase(device.hardware_ids[0], kind.hardware_id);
  });
  return devices;
}

bool Destroy(const DeviceInfo& device, bool* restart) {
  bool needs_restart = false;
  const int error = platform::RemoveDevice(device.instance_id, &needs_restart);
  if (needs_restart) *restart = true;
  return Installed(error, device.instance_id);
}

}  // namespace

bool DsCreateDeviceInstance(const DeviceKind& kind, std::u16string_view class_name,
                            std::u16string* instance_id) {
  constexpr size_t kMostIdCharacters = 256;
  if (kind.hardware_id.size() > kMostIdCharacters || kind.device_class == nullptr)
    return Fail(SystemError::kInternalError);
  std::u16string id;
  if (!Installed(platform::RegisterDevice(*kind.device_class, class_name, kind.hardware_id, &id),
                 kind.hardware_id))
    return false;
  if (instance_id != nullptr) *instance_id = std::move(id);
  return true;
}

bool DsDestroyDeviceInstance(const DeviceKind& kind, std::u16string_view instance_id, bool* restart) {
  for (const DeviceInfo& device : DsEnumDeviceByHardwareId(kind))
    if (platform::EqualsIgnoreCase(device.instance_id, instance_id)) return Destroy(device, restart);
  return Fail(SystemError::kNoMoreItems);
}

bool DsDestroyDeviceInstance(const DeviceKind& kind, uint32_t index, bool* restart) {
  const std::vector<DeviceInfo> devices = DsEnumDeviceByHardwareId(kind);
  return index < devices.size() ? Destroy(devices[index], restart) : Fail(SystemError::kNoMoreItems);
}

void DsDestroyAllDeviceInstances(const DeviceKind& kind, bool* restart) {
  for (uint32_t index = 0; DsIsDevicePresent(kind, index);) {
    bool stays = false;  // until the restart
    if (!DsDestroyDeviceInstance(kind, index, &stays)) stays = true;
    index += stays;
    if (stays) *restart = true;
  }
}

bool DsGetDeviceInstancesCount(const DeviceKind& kind, uint32_t* count) {
  *count = static_cast<uint32_t>(DsEnumDeviceByHardwareId(kind).size());
  return true;
}

bool DsIsDevicePresent(const DeviceKind& kind, uint32_t index) {
  return index < DsEnumDeviceByHardwareId(kind).size();
}

bool DsAreDeviceInstancesStarted(const DeviceKind& kind) {
  return std::ranges::all_of(DsEnumDeviceByHardwareId(kind), [](const DeviceInfo& device) {
    uint32_t status = 0;
    return platform::GetNodeStatus(device.instance_id, &status) == 0 &&
           (status & platform::NodeStatus::kStarted);
  });
}

bool DsUpdateDriverForPlugAndPlayDevices(const std::u16string& hardware_id, const std::u16string& inf,
                                         bool force, bool* restart) {
  constexpr int kInContainer = static_cast<int>(0xE0000223);
  NewDeviceFunctions newdev;
  if (!newdev.Load()) return DsLogCallFailure("LoadLibrary"), false;
  if (!newdev.UpdateDriver) return DsLogCallFailure("GetProcAddress"), Fail(SystemError::kProcedureNotFound);
  int32_t needs_restart = 0;
  if (!newdev.UpdateDriver(0, hardware_id.c_str(), inf.c_str(), force, &needs_restart)) {
    if (platform::GetLastError() == kInContainer && DsIsInContainer()) return true;
    DsLogError(platform::GetLastError());
    return false;
  }
  if (needs_restart) *restart = true;
  return true;
}

}  // namespace tarn
