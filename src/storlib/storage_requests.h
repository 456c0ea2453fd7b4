// What a storage answers besides, for modules that are built on this library. Functions return false with the last error
// set.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "platform/modules/ntdll.h"

namespace tarn {

// Each answer begins with its size, 32 bits.
[[nodiscard]] bool StorLibIoctl242060(uint32_t storage, std::vector<uint8_t>* answer);
[[nodiscard]] bool StorLibIoctl242068(uint32_t storage, std::vector<uint8_t>* answer);
[[nodiscard]] bool StorLibIoctl242078(uint32_t storage, std::vector<uint8_t>* answer);

// Puts a file on the storage's list or takes it off. A path counts as the kernel names it, and has to exist.
[[nodiscard]] bool StorLibSendFileNameToStorage(uint32_t storage, const std::u16string& name, bool add);

// Returns at once: kIoPending when the storage will answer. Then the event is set, and `completed` runs on a thread of
// its own; until that the buffers have to stay.
struct StorLibRequest {
  uint32_t code = 0;
  std::span<uint8_t> input;
  std::span<uint8_t> output;
  platform::DeviceHandle event = 0;  // none
  std::function<void(const platform::IoStatus& status)> completed;
};
[[nodiscard]] int StorLibQueryStorageStatus(uint32_t storage, StorLibRequest request);

}  // namespace tarn
