// The companion module that programs of every kind load: one copy for each kind of machine that this one runs, in the system
// directories or in the installation directory, and registered by the module's own `DllInstall`. Functions return false with
// the last error set; `restart` is only ever set.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn {

// Where the copy for a machine goes: among the system's, or "directory\name", for x86 "directory\WOW64\name". Without a name
// the folder. Empty with kInvalidParameter for a name that is no plain "….dll".
std::u16string DsComposeHelperDllPath(std::u16string_view directory, std::u16string_view name,
                                      uint16_t machine);

struct CompanionModule {
  std::u16string product = {};    // its identifier, which the module gets to know
  std::u16string source = {};     // the unpacked cabinet
  std::u16string name = {};       // of the file
  std::u16string directory = {};  // of the installation; empty for the system's
};
[[nodiscard]] bool DsInstallHelperDll(const CompanionModule& module, bool overwrite, bool* restart);
// Goes on whatever fails, and asks for a restart then.
void DsUninstallHelperDll(const CompanionModule& module, bool* restart);

// New copies, also of the same version, where the service has a network provider; nothing for others.
[[nodiscard]] bool DsUpdateNetworkProviderHelperDll(const std::u16string& service,
                                                    const CompanionModule& module, bool* restart);

}  // namespace tarn
