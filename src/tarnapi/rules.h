// Which processes the driver lets reach a storage: two lists, of those that it grants and those that it denies. A rule
// names its process or gives its id. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn {

enum class TarnRuleList { kGranted, kDenied };

struct TarnRuleEffect {
  bool on = false;           // the application's switch; the driver's to read
  uint32_t access_mask = 0;  // bits 0 and 1
};

[[nodiscard]] bool TarnApplyProcessRuleByName(uint32_t storage, TarnRuleList list, std::u16string_view name,
                                              const TarnRuleEffect& effect);
[[nodiscard]] bool TarnApplyProcessRuleById(uint32_t storage, TarnRuleList list, uint32_t process_id,
                                            const TarnRuleEffect& effect);
[[nodiscard]] bool TarnRemoveProcessRuleByName(uint32_t storage, TarnRuleList list, std::u16string_view name);
[[nodiscard]] bool TarnRemoveProcessRuleById(uint32_t storage, TarnRuleList list, uint32_t process_id);

// In the driver's order, from 0 on.
[[nodiscard]] bool TarnGetProcessRuleByName(uint32_t storage, TarnRuleList list, uint32_t index,
                                            std::u16string* name, TarnRuleEffect* effect);
[[nodiscard]] bool TarnGetProcessRuleById(uint32_t storage, TarnRuleList list, uint32_t index,
                                          uint32_t* process_id, TarnRuleEffect* effect);

}  // namespace tarn
