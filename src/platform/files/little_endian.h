// Integers in the bytes of a file.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace tarn::platform {

static_assert(std::endian::native == std::endian::little);

template <typename Integer>
inline Integer ReadLittle(const uint8_t* bytes) {
  Integer value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

}  // namespace tarn::platform
