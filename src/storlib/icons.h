// Icons of volumes, which the product's shell companion module keeps and shows. It is loaded for each call and unloaded
// again. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

// The first argument of all is the module's path.
bool StorLibIconInstalled(const std::u16string& module, const std::u16string& icon_id);
// `changed`: it was not installed before.
[[nodiscard]] bool StorLibInstallIcon(const std::u16string& module, const std::u16string& icon_file,
                                      const std::u16string& icon_id, bool* changed);
[[nodiscard]] bool StorLibUninstallIcon(const std::u16string& module, const std::u16string& icon_id,
                                        bool* changed);
[[nodiscard]] bool StorLibSetIcon(const std::u16string& module, uint32_t storage,
                                  const std::u16string& icon_id);
[[nodiscard]] bool StorLibResetIcon(const std::u16string& module, uint32_t storage);

}  // namespace tarn
