// SHA-1 (FIPS 180-4). BlockDigest says how it is used.
#pragma once

#include "netlib/crypto/primitives/block_digest.h"

namespace tarn::crypto {

// Static traits for BlockDigest, which needs no object of this type.
struct Sha1Algorithm {
  using Word = uint32_t;
  // In bytes, except kWords: five words of 4 bytes are the whole digest of 20, so nothing is cut
  // off.
  static constexpr size_t kWords = 5, kBlock = 64, kDigest = 20;
  static constexpr std::endian kOrder = std::endian::big;
  static constexpr std::array<Word, kWords> kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476,
                                                      0xC3D2E1F0};
  static void Compress(Word* words, const uint8_t* blocks, size_t count);
};

using Sha1 = BlockDigest<Sha1Algorithm>;

}  // namespace tarn::crypto
