// AES's tables, computed when this compiles. Rijndael with larger blocks uses the same ones.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace tarn::crypto {

using AesBytes = std::array<uint8_t, 256>;
using AesWords = std::array<std::array<uint32_t, 256>, 4>;  // one table for each row of the state

struct AesTables {
  AesBytes substitute = {}, restore = {};  // the S-box and its inverse
  AesWords encrypt = {}, decrypt = {};     // those and the mixing of a column in one
};

constexpr uint8_t AesDouble(uint8_t x) {
  return static_cast<uint8_t>(x << 1 ^ (x & 0x80 ? 0x1B : 0));
}

constexpr uint8_t AesMultiply(uint8_t x, uint8_t by) {
  uint8_t product = 0;
  for (; by != 0; by >>= 1, x = AesDouble(x))
    if (by & 1) product ^= x;
  return product;
}

constexpr AesTables MakeAesTables() {
  AesTables tables;
  // All numbers but 0 are powers of 3, and `inverse` runs through the same powers downwards.
  uint8_t power = 1, inverse = 1;
  const auto set = [&](uint8_t x, uint8_t inverted) {
    uint8_t turned = inverted;
    for (int i = 1; i <= 4; ++i) turned ^= std::rotl(inverted, i);
    tables.substitute[x] = turned ^ 0x63;
    tables.restore[tables.substitute[x]] = x;
  };
  set(0, 0);
  do {
    set(power, inverse);
    power = AesMultiply(power, 3);
    inverse = AesMultiply(inverse, 0xF6);  // 1/3
  } while (power != 1);

  for (size_t i = 0; i < 256; ++i) {
    const uint8_t s = tables.substitute[i], r = tables.restore[i];
    const uint32_t mixed =
        uint32_t{AesDouble(s)} << 24 | uint32_t{s} << 16 | uint32_t{s} << 8 | AesMultiply(s, 3);
    const uint32_t unmixed = uint32_t{AesMultiply(r, 14)} << 24 | uint32_t{AesMultiply(r, 9)} << 16 |
                             uint32_t{AesMultiply(r, 13)} << 8 | AesMultiply(r, 11);
    for (int row = 0; row < 4; ++row) {
      tables.encrypt[static_cast<size_t>(row)][i] = std::rotr(mixed, 8 * row);
      tables.decrypt[static_cast<size_t>(row)][i] = std::rotr(unmixed, 8 * row);
    }
  }
  return tables;
}

inline constexpr AesTables kAesTables = MakeAesTables();

}  // namespace tarn::crypto
