// CAST5, which is CAST-128 (RFC 2144), with keys of 5 to 16 bytes and blocks of 8.
//
//   Cast5KeySchedule schedule;
//   Cast5SetupKey(schedule, key);
//   Cast5EncryptBlock(schedule, in, out);                          // may be the same place
//
// A schedule tells the key: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kCast5Block = 8;

struct Cast5KeySchedule {
  std::array<uint32_t, 16> masks;
  std::array<uint8_t, 16> turns;
  size_t rounds = 0;  // 12 for keys of up to 10 bytes, else 16
};

void Cast5SetupKey(Cast5KeySchedule& schedule, ByteView key);
void Cast5EncryptBlock(const Cast5KeySchedule& schedule, const uint8_t* in, uint8_t* out);
void Cast5DecryptBlock(const Cast5KeySchedule& schedule, const uint8_t* in, uint8_t* out);

}  // namespace tarn::crypto
