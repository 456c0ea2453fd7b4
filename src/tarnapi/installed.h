// What is installed for a product. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

// The driver's name on this machine; empty when the product has none.
std::u16string TarnFindService(const std::u16string& product_guid);

struct TarnModuleStatus {
  bool is_installed = false;
  uint64_t version = 0;  // 0x180000234B0000 for 24.0.9035.0
  uint32_t state = 0;
};
constexpr uint32_t kDriverModule = 0x2;  // the only one that can be asked for

[[nodiscard]] bool TarnGetModuleStatus(const std::u16string& product_guid, uint32_t module,
                                       TarnModuleStatus* status);

}  // namespace tarn
