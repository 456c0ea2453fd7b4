// What the installer takes from a driver's INF file. Functions return false with the last error set; a setup function that
// failed is reported to the event log.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "drvsuplib/install/service.h"

namespace tarn {

[[nodiscard]] bool DsGetInfDeviceClass(const std::u16string& inf, std::u16string* class_guid);
[[nodiscard]] bool DsGetInfDeviceHardwareId(const std::u16string& inf, std::u16string* hardware_id);
[[nodiscard]] bool DsGetInfFileVersion(const std::u16string& inf, uint64_t* version);  // of the driver

// Each may be null; what isn't asked for may be missing.
[[nodiscard]] bool DsGetInfDeviceServiceParameters(const std::u16string& inf, DriverKind* kind,
                                                   std::u16string* name, std::u16string* binary);
[[nodiscard]] bool DsGetInfDeviceServiceName(const std::u16string& inf, std::u16string* name);

// Where the INF says that a file of its medium lies.
[[nodiscard]] bool DsGetInfSourceName(const std::u16string& inf, std::u16string_view file_name,
                                      std::u16string* path);

// The system's own copy of an INF that it has installed (oemN.inf), with its path.
[[nodiscard]] bool DsGetInstalledInfFileNameByHardwareId(std::u16string_view hardware_id,
                                                         std::u16string* path);
[[nodiscard]] bool DsGetInstalledInfFileNameByInf(const std::u16string& inf, std::u16string* path);

}  // namespace tarn
