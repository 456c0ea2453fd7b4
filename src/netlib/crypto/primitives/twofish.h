// Twofish, with keys of 16, 24 or 32 bytes and blocks of 16; keys between them are filled up with zeros.
//
//   TwofishKeySchedule schedule;
//   TwofishSetupKey(schedule, key);
//   TwofishEncryptBlock(schedule, in, out);                        // may be the same place
//
// A schedule tells the key: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kTwofishBlock = 16;

struct TwofishKeySchedule {
  std::array<uint32_t, 40> subkeys;
  std::array<std::array<uint32_t, 256>, 4> boxes;  // the key's own ones, with the mixing of a word in them
};

void TwofishSetupKey(TwofishKeySchedule& schedule, ByteView key);
void TwofishEncryptBlock(const TwofishKeySchedule& schedule, const uint8_t* in, uint8_t* out);
void TwofishDecryptBlock(const TwofishKeySchedule& schedule, const uint8_t* in, uint8_t* out);

}  // namespace tarn::crypto
