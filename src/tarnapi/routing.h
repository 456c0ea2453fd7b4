// Real files of the machine behind files of the volume: the driver then reads and writes those itself. Functions return
// false with the last error set.
#pragma once

#include <cstdint>
#include <string>

#include "tarnapi/open_files.h"

namespace tarn {

// For the file that the calling thread is just opening or creating. kBusy when it was open before.
[[nodiscard]] bool TarnRouteToFile(const TarnFileRecord& file, const std::u16string& path, int32_t flags);
// With which flags the open that the calling thread serves was routed; false when it wasn't.
[[nodiscard]] bool TarnGetRoutingFlags(uint32_t* flags);

// Gives the driver, along with the open, what it would ask next. Refused for the volume's root, for a file that was open
// before, and after routing.
[[nodiscard]] bool TarnSetRouteData(const TarnFileRecord& file, const TarnFileInformation& information);

[[nodiscard]] bool TarnPassFileHandle(uint32_t storage, const std::u16string& path, int32_t flags);

}  // namespace tarn
