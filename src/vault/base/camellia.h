// Camellia (RFC 3713), single blocks of 16 bytes.
//
//   CamelliaSubkeys subkeys;
//   if (CamelliaSetupEncryptKey(key, 256, &subkeys) != 0) …           // 128, 192 or 256 bits
//   CamelliaCryptBlock(subkeys, plain, cipher);                         // may be the same place
//
// The subkeys decide the direction. They tell the key: whoever holds them wipes them.
#pragma once

#include <array>
#include <cstdint>

namespace tarn::vault {

inline constexpr uint32_t kCamelliaBlock = 16;

struct CamelliaSubkeys {
  std::array<uint64_t, 34> words = {};  // in the order of their use
  uint32_t count = 0;
};

// -1 for a key of another length; the subkeys are then empty.
[[nodiscard]] int CamelliaSetupEncryptKey(const uint8_t* key, uint32_t key_bits, CamelliaSubkeys* subkeys);
[[nodiscard]] int CamelliaSetupDecryptKey(const uint8_t* key, uint32_t key_bits, CamelliaSubkeys* subkeys);

void CamelliaCryptBlock(const CamelliaSubkeys& subkeys, const uint8_t* in, uint8_t* out);

}  // namespace tarn::vault
