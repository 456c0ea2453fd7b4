// Reading a stretch of a file in a better way than piece by piece.
#pragma once

#include <cstdint>
#include <span>

#include "platform/files/files.h"

namespace tarn::platform {

// Into several buffers, one behind the other. kEndOfFile when not all of them could be filled, for whatever reason.
[[nodiscard]] int ReadFileScatter(const File& file, uint64_t offset,
                                  std::span<const std::span<uint8_t>> buffers);

// Has the system begin to read, and doesn't wait for it: what is asked for next waits for the disk once.
void FetchFile(const File& file, uint64_t offset, uint64_t count);

}  // namespace tarn::platform
