// Driver services: the system's table of them, and what the registry keeps with each.
//
//   std::u16string service;
//   if (!DsGetInstalledServiceName(u"tarn24", product, 0, &service)) return platform::GetLastError();
//   if (!DsStopService(service, &TarnReadyToUninstall)) …
//
// Functions return false with the last error set, and report failed calls to the event log. Names and paths are UTF-16,
// paths in their C:\ form. Any thread may call.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/setup/services.h"
#include "platform/system/registry.h"

namespace tarn {

using platform::kServicesKey;
std::u16string DsComposeServiceKeyPath(std::u16string_view service);
std::u16string DsComposeServiceParametersKey(std::u16string_view service);

[[nodiscard]] bool DsRegOpenServiceKey(std::u16string_view service, std::u16string* key);  // that it is there

// What a service is and when it starts, as the system numbers it.
struct DriverKind {
  uint32_t type = 1;  // 2: a file system's driver
  uint32_t start_type = 0;
  uint32_t error_control = 1;
};

// Copies the binary into the directory, or without one among the system's drivers, and makes the service. Sets `restart`,
// and never clears it, when a file in use has to wait for the computer's restart.
[[nodiscard]] bool DsRegisterService(const std::u16string& service, const std::u16string& display_name,
                                     const DriverKind& kind, const std::u16string& source,
                                     const std::u16string& directory, const std::u16string& load_order_group,
                                     bool* restart);

// The group in which new services load; none at first. 8348 for more than 64 characters.
[[nodiscard]] bool DsSetDriverLoadOrderGroup(const std::u16string& group);
std::u16string DsDriverLoadOrderGroup();

// The first of base name "-0", "-1", … that no service has. kBufferOverflow for a base name of 39 characters or more.
[[nodiscard]] bool DsComposeServiceName(std::u16string_view base_name, std::u16string* service);

// The services of a product, or of any with an empty one: those whose name begins with the base name and that carry its
// claim (claims.h). kFileNotFound behind the last one.
[[nodiscard]] bool DsGetInstalledServiceName(std::u16string_view base_name, std::u16string_view product,
                                             int index, std::u16string* service);

// kMarkedForDelete for a service that waits for its end.
[[nodiscard]] bool DsGetDriverStartType(std::u16string_view service, uint32_t* start_type);

// The binary's file, and the folder that it is in: the system directory for everything in or below it.
[[nodiscard]] bool DsGetServiceImageName(const std::u16string& service, std::u16string* path);
[[nodiscard]] bool DsGetServicePath(std::u16string_view service, std::u16string* directory);
// Where the service's companion module for programs of this machine type is.
[[nodiscard]] bool DsGetServiceBinaryInSystemDir(std::u16string_view service, uint16_t machine,
                                                 std::u16string* directory);

// A missing service is an answer, not a failure. `status` may be null.
[[nodiscard]] bool DsGetServiceStatus(const std::u16string& service, bool* exists,
                                      platform::ServiceStatus* status = nullptr);

// Asked before a running driver is stopped: whether it may be.
using DsReadyToUninstall = bool (*)(const std::u16string& service);

[[nodiscard]] bool DsStartService(const std::u16string& service);  // true: it runs
[[nodiscard]] bool DsStopService(const std::u16string& service,
                                 DsReadyToUninstall ready_to_uninstall = nullptr);
[[nodiscard]] bool DsUnregisterService(const std::u16string& service);  // a running one goes when it stops

// Values that belong to the driver, below its "Parameters".
[[nodiscard]] bool DsGetServiceParameter(std::u16string_view service, std::u16string_view name,
                                         platform::RegistryValue* value);
[[nodiscard]] bool DsSetServiceParameter(std::u16string_view service, std::u16string_view name,
                                         const platform::RegistryValue& value);

struct ServiceParameter {
  std::u16string name;
  platform::RegistryValue value;
};
using ServiceParameters = std::vector<ServiceParameter>;
[[nodiscard]] bool DsSetServiceParameters(std::u16string_view service, const ServiceParameters& parameters);

}  // namespace tarn
