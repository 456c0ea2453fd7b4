// Random bytes of the kernel's, good enough for keys.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tarn::platform {

// False when the system gives none: the buffer is then not to be used.
[[nodiscard]] bool RandomBytes(void* out, size_t count);

// For tests: while it lives, the process draws these bytes, in their order. A draw of more than are left fails.
class ScriptedRandom {
 public:
  explicit ScriptedRandom(std::span<const uint8_t> bytes);
  ~ScriptedRandom();
  ScriptedRandom(const ScriptedRandom&) = delete;
  ScriptedRandom& operator=(const ScriptedRandom&) = delete;
};

}  // namespace tarn::platform
