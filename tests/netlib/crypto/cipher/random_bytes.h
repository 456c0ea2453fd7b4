// Random keys and messages, the same ones in every run.
#pragma once

#include <cstdint>
#include <random>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline std::mt19937 random_source(8);

inline size_t UpTo(size_t most) {
  return random_source() % (most + 1);
}

inline Bytes RandomBytes(size_t count) {
  Bytes bytes(count);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random_source());
  return bytes;
}
