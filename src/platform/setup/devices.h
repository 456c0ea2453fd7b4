// The table of devices that programs have made, below "Enum\ROOT" of the registry, and the drivers that the system gives
// them from INF files. Functions return an error number and leave it as the thread's last error.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/system/entry_point.h"
#include "platform/system/guid.h"

namespace tarn::platform {

struct DeviceError {
  enum : int { kNoSuchDevice = static_cast<int>(0xE000020B) };
};

struct DeviceInfo {
  std::u16string instance_id;  // ROOT\SYSTEM\0000
  Guid device_class = {};
  std::vector<std::u16string> hardware_ids;
  std::u16string service;  // its driver's; empty until it has one
};

// In the order of their making. Without a class those of all.
std::vector<DeviceInfo> ListDevices(const Guid* device_class);

[[nodiscard]] int RegisterDevice(const Guid& device_class, std::u16string_view class_name,
                                 std::u16string_view hardware_id, std::u16string* instance_id);
// One whose driver can't stop goes at the computer's restart, and is listed until then.
[[nodiscard]] int RemoveDevice(std::u16string_view instance_id, bool* needs_restart);
void DropRemovedDevices();  // the restart's part in it

struct NodeStatus {
  enum : uint32_t { kStarted = 0x8 };
};
[[nodiscard]] int GetNodeStatus(std::u16string_view instance_id, uint32_t* status);

// The device's path for programs, when it runs and has such an interface.
constexpr std::u16string_view kBusInterface = u"{e289f5dd-b5d4-4aee-8c0a-7f46e37f0e37}";
std::u16string InterfacePath(const DeviceInfo& device, std::u16string_view interface_class);

// Class GUID and class name of an INF.
[[nodiscard]] int SetupDiGetINFClass(const std::u16string& inf, Guid* device_class,
                                     std::u16string* class_name);

// The rest is looked up at run time. True for success.

// Installs the INF's driver for all devices with this hardware id. kNoMoreItems when theirs is as good and `flags` don't
// force it, kMarkedForDelete when its service waits for its end.
int32_t UpdateDriverForPlugAndPlayDevicesW(uint64_t window, const char16_t* hardware_id, const char16_t* inf,
                                           uint32_t flags, int32_t* needs_restart);
int32_t SetupUninstallOEMInfW(const char16_t* file_name, uint32_t flags, void* reserved);

std::span<const EntryPoint> NewdevEntryPoints();
std::span<const EntryPoint> SetupapiEntryPoints();

}  // namespace tarn::platform
