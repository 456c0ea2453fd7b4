// Rijndael with blocks of 16, 24 or 32 bytes, each with keys of 16, 24 or 32 bytes. AES is the first of these block
// sizes: use aes.h for it.
//
//   RijndaelKeySchedule schedule;
//   RijndaelSetupDecryptKey(schedule, key, 24);
//   RijndaelDecryptBlock(schedule, in, out);                       // may be the same place
//
// A schedule tells the key: whoever holds one wipes it.
#pragma once

#include <array>
#include <span>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

struct RijndaelKeySchedule {
  std::array<uint32_t, 120> words;
  size_t rounds = 0;
  size_t columns = 0;  // words of a block
};

void RijndaelSetupEncryptKey(RijndaelKeySchedule& schedule, ByteView key, size_t block);
void RijndaelSetupDecryptKey(RijndaelKeySchedule& schedule, ByteView key, size_t block);
void RijndaelEncryptBlock(const RijndaelKeySchedule& schedule, const uint8_t* in, uint8_t* out);
void RijndaelDecryptBlock(const RijndaelKeySchedule& schedule, const uint8_t* in, uint8_t* out);

// The round keys for encryption, one after the other; and what the equivalent inverse cipher makes of them: they run
// backwards and, but for the outer two, through the mixing.
void RijndaelExpandKey(std::span<uint32_t> words, ByteView key);
void RijndaelInvertKey(std::span<uint32_t> words, size_t columns);

}  // namespace tarn::crypto
