// Comparing secrets without telling by the time it takes where they differ.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarn::crypto {

inline bool BytesEqualConstantTime(const void* a, const void* b, size_t count) {
  const volatile uint8_t* x = static_cast<const uint8_t*>(a);
  const volatile uint8_t* y = static_cast<const uint8_t*>(b);
  uint8_t difference = 0;
  for (size_t i = 0; i < count; ++i) difference = static_cast<uint8_t>(difference | (x[i] ^ y[i]));
  return difference == 0;
}

}  // namespace tarn::crypto
