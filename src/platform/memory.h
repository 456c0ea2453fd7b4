// Memory as only the platform can treat it.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarn::platform {

// Overwrites with zeros, also where the compiler sees that nobody reads the bytes again.
void WipeMemory(void* bytes, size_t count);

// Bytes that programs can have before the system begins to swap; 0 when it doesn't say.
uint64_t AvailableMemory();

}  // namespace tarn::platform
