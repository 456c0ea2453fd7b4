// Icons of volumes, through the companion module of the driver that TarnInitialize found. As in storlib/icons.h.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

// Where the module is for programs of the machine's own kind. Empty with the last error set.
std::u16string TarnGetShellHelperPath();

bool TarnIconInstalled(const std::u16string& icon_id);
[[nodiscard]] bool TarnInstallIcon(const std::u16string& icon_file, const std::u16string& icon_id,
                                   bool* changed);
[[nodiscard]] bool TarnUninstallIcon(const std::u16string& icon_id, bool* changed);
[[nodiscard]] bool TarnSetIcon(uint32_t storage, const std::u16string& icon_id);
[[nodiscard]] bool TarnResetIcon(uint32_t storage);

}  // namespace tarn
