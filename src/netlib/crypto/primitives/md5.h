// MD5 (RFC 1321). BlockDigest says how it is used.
#pragma once

#include "netlib/crypto/primitives/block_digest.h"

namespace tarn::crypto {

struct Md5Algorithm {
  using Word = uint32_t;
  static constexpr size_t kWords = 4, kBlock = 64, kDigest = 16;
  static constexpr std::endian kOrder = std::endian::little;
  static constexpr std::array<Word, kWords> kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  static void Compress(Word* words, const uint8_t* blocks, size_t count);
};

using Md5 = BlockDigest<Md5Algorithm>;

}  // namespace tarn::crypto
