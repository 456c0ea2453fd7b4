// Exclusive-or of two runs of bytes, which don't overlap.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace tarn::crypto {

// By words: byte by byte it would take longer than AES.
inline void XorInto(uint8_t* to, const uint8_t* from, size_t count) {
  constexpr size_t kWord = sizeof(uint64_t);
  for (; count >= kWord; count -= kWord, to += kWord, from += kWord) {
    uint64_t word, other;
    std::memcpy(&word, to, kWord);
    std::memcpy(&other, from, kWord);
    word ^= other;
    std::memcpy(to, &word, kWord);
  }
  for (size_t i = 0; i < count; ++i) to[i] ^= from[i];
}

}  // namespace tarn::crypto
