// Integers in the bytes of a file or a wire, at any address. Structs are never laid over such bytes.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace tarn {

static_assert(std::endian::native == std::endian::little);

template <typename Integer>
inline Integer LoadLittle(const void* bytes) {
  Integer value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

template <typename Integer>
inline void StoreLittle(void* bytes, Integer value) {
  std::memcpy(bytes, &value, sizeof value);
}

// Swapped byte by byte: the compiler makes one instruction of it.
template <typename Integer>
inline Integer LoadBig(const void* bytes) {
  const auto* from = static_cast<const uint8_t*>(bytes);
  Integer value = 0;
  for (size_t i = 0; i < sizeof value; ++i) value = static_cast<Integer>(value << 8 | from[i]);
  return value;
}

template <typename Integer>
inline void StoreBig(void* bytes, Integer value) {
  auto* to = static_cast<uint8_t*>(bytes);
  for (size_t i = sizeof value; i-- > 0; value = static_cast<Integer>(value >> 8))
    to[i] = static_cast<uint8_t>(value);
}

}  // namespace tarn
