// Which storage is behind a name.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

// The name may be a drive or a folder, also with a path after it, a volume's device, or "\\server\share". False with
// the last error set for a name of anything else.
[[nodiscard]] bool StorLibGetStorageIdByName(const std::u16string& name, uint32_t* storage);

}  // namespace tarn
