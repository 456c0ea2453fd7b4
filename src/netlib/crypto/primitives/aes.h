// AES (FIPS 197), single blocks and rows of them.
//
//   AesKeySchedule schedule;
//   if (!AesSetupEncryptKey(schedule, key)) …                      // 16, 24 or 32 bytes
//   AesEncryptBlocks(schedule, plain, cipher, blocks);             // may be the same place
//
// Decryption has a schedule of its own. A schedule tells the key: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kAesBlock = 16;

struct AesKeySchedule {
  std::array<uint32_t, 60> words;
  int rounds = 0;
};

// False for a key of another length.
[[nodiscard]] bool AesSetupEncryptKey(AesKeySchedule& schedule, ByteView key);
[[nodiscard]] bool AesSetupDecryptKey(AesKeySchedule& schedule, ByteView key);

void AesEncryptBlocks(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out, size_t blocks);
void AesDecryptBlocks(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out, size_t blocks);

}  // namespace tarn::crypto
