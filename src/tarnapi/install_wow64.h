// Drivers are installed by programs of the machine's own kind. In any other one a helper out of the cabinet does it.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

struct TarnHelperRequest {
  bool install = true;
  uint32_t flags = 0;  // TarnInstallFlag
  std::u16string cabinet = {};
  std::u16string product_guid = {};
  std::u16string directory = {};
  uint32_t modules = 0;
};

// Only sets bits of `restart`. False with the helper's exit code as the last error, or with the error of what kept it from running.
[[nodiscard]] bool TarnInstallWow64(const TarnHelperRequest& request, uint32_t* restart);

}  // namespace tarn
