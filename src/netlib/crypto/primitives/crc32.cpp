/*
 * Carries a CRC-32 state over any number of bytes. Where the processor can multiply without
 * carries, long input is first folded in blocks of 64 bytes, and the tables finish the rest;
 * otherwise the tables do it all. Both ways give the same state, so a message may be split over
 * calls at any place.
 */
#include "netlib/crypto/primitives/crc32.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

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
    // Byte 0x80 reaches 1 after seven shifts, and the eighth leaves the polynomial itself.
    for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? kPolynomial : 0);
    tables[0][byte] = value;
  }
  for (size_t slice = 1; slice < kSlices; ++slice)
    for (size_t byte = 0; byte < 256; ++byte) {
      // A table's entry is the state that a byte leaves after as many zero bytes as the table's
      // number. One more zero byte makes it from the table before.
      uint32_t before = tables[slice - 1][byte];
      tables[slice][byte] = before >> 8 ^ tables[0][before & 0xFF];
    }
  return tables;
}();

uint32_t Crc32ByTables(uint32_t state, const uint8_t* at, size_t count) {
  for (; count >= kSlices; count -= kSlices, at += kSlices) {
    uint32_t next = 0;
    for (size_t word = 0; word < kSlices / 4; ++word) {
      uint32_t value = LoadLittle<uint32_t>(at + 4 * word) ^ (word == 0 ? state : 0);
      // The first of the 16 bytes has 15 behind it and takes table 15; the last takes table 0.
      for (size_t i = 0; i < 4; ++i) next ^= kTables[kSlices - 1 - 4 * word - i][value >> 8 * i & 0xFF];
    }
    state = next;
  }
  for (; count > 0; --count) state = state >> 8 ^ kTables[0][(state ^ *at++) & 0xFF];
  return state;
}

#if defined(__x86_64__)

constexpr size_t kFolded = 64;  // bytes taken at once by the processor's carry-less multiplication

// Multiplies 16 bytes by the power of x that moves them on, and adds what stands there.
__attribute__((target("pclmul,sse4.1"))) inline __m128i Fold(__m128i value, __m128i powers, __m128i next) {
  const __m128i low = _mm_clmulepi64_si128(value, powers, 0x00);
  const __m128i high = _mm_clmulepi64_si128(value, powers, 0x11);
  return _mm_xor_si128(_mm_xor_si128(low, high), next);
}

// Folds whole blocks of 64 bytes into the last 16, which have the same remainder. At least one block.
__attribute__((target("pclmul,sse4.1"))) uint32_t Crc32ByFolding(uint32_t state, const uint8_t* at,
                                                                 size_t blocks) {
  const auto load = [](const uint8_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  };
  const __m128i by_64 = _mm_set_epi64x(0x1C6E41596, 0x154442BD4);
  const __m128i by_16 = _mm_set_epi64x(0x0CCAA009E, 0x1751997D0);
  __m128i lanes[4] = {load(at), load(at + 16), load(at + 32), load(at + 48)};
  // The state is added to the first four bytes, as the tables do it, so the final reduction starts
  // from 0.
  lanes[0] = _mm_xor_si128(lanes[0], _mm_cvtsi32_si128(static_cast<int>(state)));
  for (at += kFolded; --blocks > 0; at += kFolded)
    for (size_t i = 0; i < 4; ++i) lanes[i] = Fold(lanes[i], by_64, load(at + 16 * i));
  // Each lane moves on by 16 bytes into the next, until the last one stands for all four.
  for (size_t i = 1; i < 4; ++i) lanes[i] = Fold(lanes[i - 1], by_16, lanes[i]);
  uint8_t last[16];
  _mm_storeu_si128(reinterpret_cast<__m128i*>(last), lanes[3]);
  return Crc32ByTables(0, last, sizeof last);
}

#endif

}  // namespace

// The state goes in and out as it is, without the inversions that the usual CRC-32 has at both
// ends. No bytes leave it unchanged.
uint32_t Crc32(uint32_t state, const void* bytes, size_t count) {
  const uint8_t* at = static_cast<const uint8_t*>(bytes);
#if defined(__x86_64__)
  static const bool can_fold = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");
  if (can_fold && count >= 2 * kFolded) {
    // Of 200 bytes, 192 are folded as three blocks and 8 are left to the tables.
    const size_t folded = count / kFolded * kFolded;
    state = Crc32ByFolding(state, at, folded / kFolded);
    at += folded;
    count -= folded;
  }
#endif
  return Crc32ByTables(state, at, count);
}

}  // namespace tarn::crypto
