// Containers by the ids that people know them by: 64 letters and digits.
#pragma once

#include <string>
#include <vector>

#include "platform/system/guid.h"

namespace tarn {

struct TarnContainer {
  platform::Guid silo = {};
  std::u16string id;  // the 64 characters
};

// False with the last error set.
[[nodiscard]] bool TarnEnumerateSilos(std::vector<TarnContainer>* containers);
[[nodiscard]] bool TarnFindSiloById(const platform::Guid& silo, TarnContainer* container);
[[nodiscard]] bool TarnGetCurrentSilo(TarnContainer* container);  // kNotSupported on the host

}  // namespace tarn
