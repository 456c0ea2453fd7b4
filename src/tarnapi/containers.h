// Containers by the ids that people know them by: 64 letters and digits, of which the first 12 are enough.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/system/guid.h"

namespace tarn {

struct TarnContainer {
  platform::Guid silo = {};
  std::u16string id;  // the 64 characters
};

// In lower case; empty for a text that is no id.
std::u16string TarnNormalizeContainerId(std::u16string_view text);

// False with the last error set.
[[nodiscard]] bool TarnEnumerateSilos(std::vector<TarnContainer>* containers);
[[nodiscard]] bool TarnFindSiloByContainerId(std::u16string_view id, TarnContainer* container);
[[nodiscard]] bool TarnFindSiloById(const platform::Guid& silo, TarnContainer* container);
[[nodiscard]] bool TarnGetCurrentSilo(TarnContainer* container);  // kNotSupported on the host

}  // namespace tarn
