#include "platform/memory.h"

#include <cstring>

namespace tarn::platform {

void WipeMemory(void* bytes, size_t count) {
  explicit_bzero(bytes, count);
}

}  // namespace tarn::platform
