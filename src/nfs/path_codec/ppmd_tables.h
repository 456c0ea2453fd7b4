// Constants of PPMd variant I.
#pragma once

#include <array>
#include <cstdint>

namespace tarn::nfs {

// Units in a block of each size class.
constexpr auto PpmdIndexToUnits = [] {
  std::array<uint8_t, 38> units{};
  int value = 0, i = 0;
  for (int step = 1; step <= 3; ++step)
    for (int k = 0; k < 4; ++k) units[i++] = static_cast<uint8_t>(value += step);
  while (i < 38) units[i++] = static_cast<uint8_t>(value += 4);
  return units;
}();

// The smallest class that has room for k + 1 units.
constexpr auto PpmdUnitsToIndex = [] {
  std::array<uint8_t, 128> classes{};
  uint8_t i = 0;
  for (int k = 0; k < 128; ++k) {
    if (PpmdIndexToUnits[i] < k + 1) ++i;
    classes[k] = i;
  }
  return classes;
}();

constexpr auto PpmdSymbolCountToBinIndex = [] {
  std::array<uint8_t, 256> columns{};
  for (int i = 1; i < 256; ++i) columns[i] = i == 1 ? 2 : i <= 10 ? 4 : 6;
  return columns;
}();

// Coarser and coarser steps: 0 to 5, then 6 twice, 7 three times and so on.
constexpr auto PpmdQuantTable = [] {
  std::array<uint8_t, 260> steps{};
  for (int i = 0; i < 5; ++i) steps[i] = static_cast<uint8_t>(i);
  int value = 5, width = 1, left = 1;
  for (int i = 5; i < 260; ++i) {
    steps[i] = static_cast<uint8_t>(value);
    if (--left == 0) {
      left = ++width;
      ++value;
    }
  }
  return steps;
}();

// First estimates of an escape from a context with one symbol, and of one that follows such an escape.
constexpr std::array<uint16_t, 8> kPpmdFirstBinaryEscapes = {0x3CDD, 0x1F3F, 0x59BF, 0x48F3,
                                                             0x64A1, 0x5ABC, 0x6632, 0x6051};
constexpr std::array<uint8_t, 16> kPpmdNextEscapes = {25, 14, 9, 7, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 2};

}  // namespace tarn::nfs
