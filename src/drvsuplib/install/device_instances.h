// Devices that nothing but a program makes, and their drivers. They are found by their first hardware id, in any case.
// Functions return false with the last error set; `restart` is only ever set.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/system/guid.h"

namespace tarn {

struct DeviceKind {
  std::u16string hardware_id;
  const platform::Guid* device_class = nullptr;  // null: of any class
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
