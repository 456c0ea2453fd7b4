// Containers ("silos") as the driver tells them apart: which one a program runs in and which there are. Functions return
// false with the last error set. A driver that knows no silos (kInvalidFunction) is nobody's failure: the error is
// cleared then.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/system/guid.h"

namespace tarn {

constexpr platform::Guid kHostSilo = {};

// Before anything else, with the name under which the driver is installed.
[[nodiscard]] bool SiloLibOpenControlDevice(std::u16string_view service);
[[nodiscard]] inline bool SiloLibInit(std::u16string_view service) {
  return SiloLibOpenControlDevice(service);
}

bool SiloLibIsInitialized();

bool SiloLibIoctl22200C(platform::Guid* current);  // the calling thread's
bool SiloLibIsCurrentSilo(const platform::Guid& silo);
// Whether this process runs on the host itself. Leaves no error.
bool SiloLibIsAvailable();

struct SiloLibSilo {
  platform::Guid id = {};
  std::u16string name;
};
[[nodiscard]] bool SiloLibIoctl222000(std::vector<SiloLibSilo>* silos);  // all of them

// The driver also numbers them.
[[nodiscard]] bool SiloLibIoctl222004(platform::Guid silo, uint32_t* number);
[[nodiscard]] bool SiloLibIoctl222008(uint32_t number, platform::Guid* silo);
// From an id in its text form or from a number.
[[nodiscard]] bool SiloLibGetSiloIdFromText(std::u16string_view text, platform::Guid* silo);

}  // namespace tarn
