// Memory of this process that the driver borrows for its file cache, in file-cache mode 3. One region serves all storages
// of the process; it goes when the last one leaves that mode or loses its medium.
#pragma once

#include <cstdint>

namespace tarn {

// A size of 0 stands for 300 MiB. Only the first storage's counts. False with the last error set.
[[nodiscard]] bool TarnEnableUserModeFileCache(uint32_t storage, int64_t size);
void TarnMemoryServiceRelease(uint32_t storage);  // nothing happens when it has none of the memory

}  // namespace tarn
