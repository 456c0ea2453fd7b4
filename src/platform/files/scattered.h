// Stretches of a file: read in a better way than piece by piece, and with room on the disk or without.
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

enum class Reserve { kWithLength, kWithoutLength };  // whether the file gets as long as its room

// Sees to it that writing there finds room on the disk: else kDiskFull.
[[nodiscard]] int ReserveFile(const File& file, uint64_t offset, uint64_t count,
                              Reserve how = Reserve::kWithLength);

// Makes it longer without any room on the disk: what is new reads as zeros.
[[nodiscard]] int LengthenFile(const File& file, uint64_t size);

// Gives that room back: the stretch reads as zeros. False where the file system can't.
bool PunchFile(const File& file, uint64_t offset, uint64_t count);

}  // namespace tarn::platform
