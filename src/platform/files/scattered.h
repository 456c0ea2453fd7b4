// Reads one stretch of a file into several buffers, one behind the other.
#pragma once

#include <cstdint>
#include <span>

#include "platform/files/files.h"

namespace tarn::platform {

// kEndOfFile when not all of them could be filled, for whatever reason.
[[nodiscard]] int ReadFileScatter(const File& file, uint64_t offset,
                                  std::span<const std::span<uint8_t>> buffers);

}  // namespace tarn::platform
