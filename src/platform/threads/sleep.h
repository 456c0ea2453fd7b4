// Pauses between tries. They go through one place, so that tests need not sit them out.
#pragma once

#include <cstdint>

namespace tarn::platform {

void Sleep(uint32_t milliseconds);

// While it lives, every pause takes a hundredth of its time.
class ShortPauses {
 public:
  ShortPauses();
  ~ShortPauses();
  ShortPauses(const ShortPauses&) = delete;
  ShortPauses& operator=(const ShortPauses&) = delete;
};

}  // namespace tarn::platform
