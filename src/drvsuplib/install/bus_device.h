// The storage bus is a plug-and-play driver: it comes with an INF file and runs for devices that nothing but the installer
// makes, one for each product that uses it. Functions return false with the last error set; `restart` is only ever set.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/system/guid.h"

namespace tarn {

// Inside a container nothing is done. kWrongProcessKind in a 32-bit process on a 64-bit system.
constexpr int kWrongProcessKind = static_cast<int>(0xE0000235);
[[nodiscard]] bool DsInstallInfDevice(const std::u16string& inf, const std::u16string& product,
                                      bool overwrite, bool* restart);
[[nodiscard]] bool DsUninstallInfDevice(const std::u16string& inf, const std::u16string& product,
                                        bool remove_older_claims, bool remove_device, bool* restart);

// Wakes the devices of a very old bus that only this product uses.
bool DsCreatePnpBusDevice(const std::u16string& product);

// Devices made by programs, found by their first hardware id in any case. Without a class those of all count.
struct DeviceKind {
  std::u16string hardware_id;
  const platform::Guid* device_class = nullptr;
};
[[nodiscard]] bool DsCreateDeviceInstance(const DeviceKind& kind, std::u16string_view class_name,
                                          std::u16string* instance_id = nullptr);
[[nodiscard]] bool DsDestroyDeviceInstance(const DeviceKind& kind, std::u16string_view instance_id,
                                           bool* restart);
[[nodiscard]] bool DsDestroyDeviceInstance(const DeviceKind& kind, uint32_t index, bool* restart);
void DsDestroyAllDeviceInstances(const DeviceKind& kind, bool* restart);
[[nodiscard]] bool DsGetDeviceInstancesCount(const DeviceKind& kind, uint32_t* count);
bool DsIsDevicePresent(const DeviceKind& kind, uint32_t index);
bool DsAreDeviceInstancesStarted(const DeviceKind& kind);

// Gives the devices the INF's driver; with `force` also one that is no better than theirs.
[[nodiscard]] bool DsUpdateDriverForPlugAndPlayDevices(const std::u16string& hardware_id,
                                                       const std::u16string& inf, bool force, bool* restart);

}  // namespace tarn
