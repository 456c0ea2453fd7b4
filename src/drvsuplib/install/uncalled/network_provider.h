// A driver's module among the system's network providers. Functions return false with the last error set.
#pragma once

#include <string>

namespace tarn {

struct NetworkProvider {
  std::u16string service = {};    // the driver's
  std::u16string module = {};     // the file's path
  std::u16string subfolder = {};  // where it lies below the driver's directory, unless that is the system's
  std::u16string device_name = {};
  std::u16string display_name = {};
};
// Modules before version 3.3 are also put first in the order in which providers are asked.
[[nodiscard]] bool DsInstallNetworkProviderDll(const NetworkProvider& provider);

// Nothing happens while another product uses the driver.
[[nodiscard]] bool DsUninstallNetworkProviderDll(const std::u16string& service,
                                                 const std::u16string& product);

}  // namespace tarn
