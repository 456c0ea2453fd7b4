// TEA, XTEA and XXTEA, which is Corrected Block TEA. Keys have 16 bytes; keys and data are big-endian words. A cycle
// changes both halves of a block: the papers' ciphers have 32 of them.
//
//   const XteaKey key = {.words = TeaSetupKey(bytes), .cycles = 32, .is_as_published = true};
//   XteaEncryptBlock(key, in, out);                                // may be the same place
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kTeaBlock = 8;  // of TEA and XTEA

using TeaWords = std::array<uint32_t, 4>;

struct TeaKey {
  TeaWords words;
  int cycles;
};

struct XteaKey {
  TeaWords words;
  int cycles;
  bool is_as_published;  // or an older form, which mixes the key and the halves in another order
};

TeaWords TeaSetupKey(ByteView key);

void TeaEncryptBlock(const TeaKey& key, const uint8_t* in, uint8_t* out);
void TeaDecryptBlock(const TeaKey& key, const uint8_t* in, uint8_t* out);

void XteaEncryptBlock(const XteaKey& key, const uint8_t* in, uint8_t* out);
void XteaDecryptBlock(const XteaKey& key, const uint8_t* in, uint8_t* out);

// One block of 8 bytes or any larger multiple of 4, in place.
void XxteaEncryptBlock(const TeaWords& key, uint8_t* block, size_t length);
void XxteaDecryptBlock(const TeaWords& key, uint8_t* block, size_t length);

}  // namespace tarn::crypto
