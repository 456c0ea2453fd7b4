// The storage bus is a plug-and-play driver: it comes with an INF file and runs for devices that nothing but the installer
// makes, one for each product that uses it. Functions return false with the last error set; `restart` is only ever set.
#pragma once

#include <string>

namespace tarn {

// Inside a container nothing is done. kWrongProcessKind in a 32-bit process on a 64-bit system.
constexpr int kWrongProcessKind = static_cast<int>(0xE0000235);
[[nodiscard]] bool DsInstallInfDevice(const std::u16string& inf, const std::u16string& product,
                                      bool overwrite, bool* restart);
[[nodiscard]] bool DsUninstallInfDevice(const std::u16string& inf, const std::u16string& product,
                                        bool remove_older_claims, bool remove_device, bool* restart);

// Wakes the devices of a very old bus that only this product uses.
bool DsCreatePnpBusDevice(const std::u16string& product);

}  // namespace tarn
