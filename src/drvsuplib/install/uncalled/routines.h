// Routines for other programs of the product: the installer itself has no use for them. Functions return false with the last
// error set.
#pragma once

#include <string>
#include <string_view>

#include "drvsuplib/install/driver.h"
#include "platform/system/registry.h"

namespace tarn {

// Files

// A missing file counts as deleted.
[[nodiscard]] bool DsDeleteFile(const std::u16string& path);

// Whether this system knows signatures of SHA-2, and whether a cabinet brought modules for systems that don't.
bool DsIsSha2SigningSupported();
bool DsHasSha1Subfolder(const std::u16string& directory);

// Drivers: a product that has to be named, or only a count of installations.

[[nodiscard]] bool DsInstallDriver(const std::u16string& service, const DriverInstallation& installation,
                                   bool* restart);
[[nodiscard]] bool DsInstallDriverCounted(const std::u16string& service, DriverInstallation installation,
                                          bool is_counted, bool* restart);
[[nodiscard]] bool DsUninstallDriver(const std::u16string& service, const std::u16string& product,
                                     DsReadyToUninstall ready_to_uninstall, bool* restart);

// Values that a product keeps with its driver. A missing one is no failure, and leaves `value` as it was.
[[nodiscard]] bool DsGetProductParameter(std::u16string_view base_name, std::u16string_view product,
                                         std::u16string_view name, platform::RegistryValue* value);
[[nodiscard]] bool DsSetProductParameter(std::u16string_view base_name, std::u16string_view product,
                                         std::u16string_view name, const platform::RegistryValue& value);

// The service whose binary lies in the module's folder: the base name, or "-" and a number behind it.
[[nodiscard]] bool DsGetInstalledHelperDllServiceName(std::u16string_view base_name,
                                                      const std::u16string& module, std::u16string* service);

// INF files

// The services of older drivers that an INF names; kFileNotFound behind the last one.
[[nodiscard]] bool DsGetInfLegacyDriverServiceName(const std::u16string& inf, int index,
                                                   std::u16string* service);

std::u16string DsGetWindowsInfDirectory();  // with a separator at its end
[[nodiscard]] bool DsComposeWindowsInfPath(std::u16string_view inf, std::u16string* path);
// "tarn24.inf" with the driver's major version, as "tarn2424.inf". Without a directory the system's.
[[nodiscard]] bool DsComposeVersionedInfName(const std::u16string& inf, const std::u16string& directory,
                                             std::u16string* path);

}  // namespace tarn
