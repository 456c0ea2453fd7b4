// IDEA, with keys of 16 bytes and blocks of 8. One function encrypts and decrypts: the direction lies in the subkeys.
//
//   IdeaKeySchedule schedule;
//   IdeaInvertKey(schedule, key);
//   IdeaCryptBlock(schedule, in, out);                             // may be the same place
//
// A schedule tells the key: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kIdeaBlock = 8;

using IdeaKeySchedule = std::array<uint16_t, 52>;

void IdeaExpandKey(IdeaKeySchedule& schedule, ByteView key);  // to encrypt
void IdeaInvertKey(IdeaKeySchedule& schedule, ByteView key);  // to decrypt
void IdeaCryptBlock(const IdeaKeySchedule& schedule, const uint8_t* in, uint8_t* out);

}  // namespace tarn::crypto
