// Real files of the machine behind files of the volume: the driver then reads and writes those itself. Functions return
// false with the last error set.
#pragma once

#include <cstdint>
#include <string>

#include "tarnapi/open_files.h"

namespace tarn {

// For the file that the calling thread is just opening or creating. kBusy when it was open before.
[[nodiscard]] bool TarnRouteToFile(const TarnFileRecord& file, const std::u16string& path, int32_t flags);

[[nodiscard]] bool TarnPassFileHandle(uint32_t storage, const std::u16string& path, int32_t flags);

}  // namespace tarn
