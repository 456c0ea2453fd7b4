// Random bytes of the kernel's, good enough for keys.
#pragma once

#include <cstddef>

namespace tarn::platform {

// False when the system gives none: the buffer is then not to be used.
[[nodiscard]] bool RandomBytes(void* out, size_t count);

}  // namespace tarn::platform
