// Whole numbers in bytes, the most or the least significant byte first.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace tarn::crypto {

// Word must have 2, 4 or 8 bytes, since the last branch takes any other size for 16 bits.
template <typename Word>
constexpr Word SwapBytes(Word word) {
  if constexpr (sizeof(Word) == 8)
    return __builtin_bswap64(word);
  else if constexpr (sizeof(Word) == 4)
    return __builtin_bswap32(word);
  else
    return __builtin_bswap16(word);
}

template <typename Word>
constexpr Word LoadLittleEndian(const uint8_t* bytes) {
  // memcpy is not allowed in constant expressions, so the bytes are joined one by one: 34 12 gives
  // 0x12, then 0x1234.
  if (std::is_constant_evaluated()) {
    Word word = 0;
    for (size_t i = sizeof word; i > 0; --i) word = static_cast<Word>(word << 8 | bytes[i - 1]);
    return word;
  }
  Word word;
  // Copying lets `bytes` have any alignment.
  std::memcpy(&word, bytes, sizeof word);
  return std::endian::native == std::endian::little ? word : SwapBytes(word);
}

template <typename Word>
constexpr Word LoadBigEndian(const uint8_t* bytes) {
  // The little-endian load gives the same number on every machine, so the swap is needed on all of
  // them: 12 34 loads as 0x3412 and becomes 0x1234.
  return SwapBytes(LoadLittleEndian<Word>(bytes));
}

template <typename Word>
constexpr void StoreLittleEndian(Word word, uint8_t* bytes) {
  if (std::is_constant_evaluated()) {
    for (size_t i = 0; i < sizeof word; ++i) bytes[i] = static_cast<uint8_t>(word >> 8 * i);
    return;
  }
  if (std::endian::native == std::endian::big) word = SwapBytes(word);
  std::memcpy(bytes, &word, sizeof word);
}

template <typename Word>
constexpr void StoreBigEndian(Word word, uint8_t* bytes) {
  StoreLittleEndian(SwapBytes(word), bytes);
}

}  // namespace tarn::crypto
