#include "netlib/crypto/primitives/crc32.h"

#include <array>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

namespace {

constexpr uint32_t kPolynomial = 0xEDB88320;  // reflected
constexpr size_t kSlices = 16;                // bytes taken at once, a table for each

constexpr auto kTables = [] {
  std::array<std::array<uint32_t, 256>, kSlices> tables = {};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t value = byte;
    for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? kPolynomial : 0);
    tables[0][byte] = value;
  }
  for (size_t slice = 1; slice < kSlices; ++slice)
    for (size_t byte = 0; byte < 256; ++byte) {
      uint32_t before = tables[slice - 1][byte];
      tables[slice][byte] = before >> 8 ^ tables[0][before & 0xFF];
    }
  return tables;
}();

}  // namespace

uint32_t Crc32(uint32_t state, const void* bytes, size_t count) {
  const uint8_t* at = static_cast<const uint8_t*>(bytes);
  for (; count >= kSlices; count -= kSlices, at += kSlices) {
    uint32_t next = 0;
    for (size_t word = 0; word < kSlices / 4; ++word) {
      uint32_t value = LoadLittle<uint32_t>(at + 4 * word) ^ (word == 0 ? state : 0);
      for (size_t i = 0; i < 4; ++i) next ^= kTables[kSlices - 1 - 4 * word - i][value >> 8 * i & 0xFF];
    }
    state = next;
  }
  for (; count > 0; --count) state = state >> 8 ^ kTables[0][(state ^ *at++) & 0xFF];
  return state;
}

}  // namespace tarn::crypto
