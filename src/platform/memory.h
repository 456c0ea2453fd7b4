// Memory as only the platform can treat it.
#pragma once

#include <cstddef>

namespace tarn::platform {

// Overwrites with zeros, also where the compiler sees that nobody reads the bytes again.
void WipeMemory(void* bytes, size_t count);

}  // namespace tarn::platform
