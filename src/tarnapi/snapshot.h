// What processes have open on a storage, as the driver notes it down at one moment. The handle holds the snapshot until
// it is closed. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <string>

#include "platform/modules/devices.h"

namespace tarn {

struct TarnOpenedFile {
  std::u16string name;
  std::u16string second_name;
  bool flag = false;
  uint32_t value = 0;
};

[[nodiscard]] bool TarnCreateOpenedFilesSnapshot(uint32_t storage, platform::DeviceHandle* snapshot);

struct TarnSnapshotSize {
  uint32_t first = 0;
  uint32_t count = 0;
  uint32_t third = 0;
};
[[nodiscard]] bool TarnGetOpenedFileCount(platform::DeviceHandle snapshot, TarnSnapshotSize* size);

// kEndOfFile after the last one.
[[nodiscard]] bool TarnGetNextOpenedFileInformation(platform::DeviceHandle snapshot, TarnOpenedFile* file);

}  // namespace tarn
