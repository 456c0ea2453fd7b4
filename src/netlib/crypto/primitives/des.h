// DES (FIPS 46-3) and Triple DES (SP 800-67) on single blocks of 8 bytes.
//
//   TripleDesKeySchedule schedule;
//   TripleDesSetupKey(schedule, key, DesDirection::kDecrypt);       // 24 bytes
//   TripleDesCryptBlock(schedule, in, out);                         // may be the same place
//
// Parity bits of keys are ignored. A schedule tells the key: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kDesBlock = 8;
constexpr size_t kDesKey = 8;

enum class DesDirection { kEncrypt, kDecrypt };

using DesKeySchedule = std::array<uint32_t, 32>;  // two words for each round, in the order of use
using TripleDesKeySchedule = std::array<DesKeySchedule, 3>;

void DesSetupKey(DesKeySchedule& schedule, const uint8_t* key, DesDirection direction);
void DesCryptBlock(const DesKeySchedule& schedule, const uint8_t* in, uint8_t* out);

// `times` over, each round with bits exchanged between the halves of its expanded word: that of the salt's bit 0 with the
// 25th, and so on. This is the cipher of crypt(3), which no DES hardware can run.
void DesCryptSalted(const DesKeySchedule& schedule, uint32_t salt, int times, const uint8_t* in,
                    uint8_t* out);

void TripleDesSetupKey(TripleDesKeySchedule& schedule, const uint8_t* key, DesDirection direction);
void TripleDesCryptBlock(const TripleDesKeySchedule& schedule, const uint8_t* in, uint8_t* out);

// In place. A key of up to 8 bytes is used three times, one of up to 16 as K1, K2, K1; zeros stand for what is missing.
void TripleDesCbcDecrypt(uint8_t* data, size_t blocks, ByteView key, const uint8_t* iv);

}  // namespace tarn::crypto
