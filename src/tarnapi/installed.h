// What is installed for a product. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <string>

#include "drvsuplib/install/product.h"

namespace tarn {

constexpr std::u16string_view kDriverBaseName = u"tarn24";
constexpr const char16_t* kShellModuleName = u"tarnShellHelper24.dll";

// The modules of an installation, as applications name them.
constexpr uint32_t kBusModule = 0x1, kDriverModule = 0x2, kShellModule = 0x10000;

// The product as the installer knows it; empty, with kInvalidParameter, for a GUID that is none or too long.
ProductId TarnMangleProductGuid(const std::u16string& product_guid);

// The driver's name on this machine; empty, with kDriverNotInstalled, when the product has none.
std::u16string TarnFindService(const std::u16string& product_guid);

// A module that is not installed is an answer. The companion module has no state.
struct TarnModuleStatus {
  bool is_installed = false;
  uint64_t version = 0;  // 0x180000234B0000 for 24.0.9035.0
  uint32_t state = 0;    // as services have it: 4 runs, 1 is stopped
};
[[nodiscard]] bool TarnGetModuleStatus(const std::u16string& product_guid, uint32_t module,
                                       TarnModuleStatus* status);

}  // namespace tarn
