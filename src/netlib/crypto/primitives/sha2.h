// SHA-2 (FIPS 180-4). BlockDigest says how the digests are used.
#pragma once

#include "netlib/crypto/primitives/block_digest.h"

namespace tarn::crypto {

namespace sha2 {

struct Sha256 {
  using Word = uint32_t;
  static constexpr size_t kWords = 8, kBlock = 64, kDigest = 32;
  static constexpr std::endian kOrder = std::endian::big;
  // Defined in sha2.cpp, where the compiler works it out from the square roots of primes;
  // constinit there keeps it from depending on the order of start-up.
  static const std::array<Word, kWords> kStart;
  static void Compress(Word* words, const uint8_t* blocks, size_t count);
};

// Takes over the compression and block size of Sha256 and hides the two members that differ. 28
// bytes are seven of the eight words.
struct Sha224 : Sha256 {
  static constexpr size_t kDigest = 28;
  static const std::array<Word, kWords> kStart;
};

// Eight words as in Sha256, but of 64 bits: sixteen of them make a block of 128 bytes.
struct Sha512 {
  using Word = uint64_t;
  static constexpr size_t kWords = 8, kBlock = 128, kDigest = 64;
  static constexpr std::endian kOrder = std::endian::big;
  static const std::array<Word, kWords> kStart;
  static void Compress(Word* words, const uint8_t* blocks, size_t count);
};

struct Sha384 : Sha512 {
  static constexpr size_t kDigest = 48;
  static const std::array<Word, kWords> kStart;
};

struct Sha512_224 : Sha512 {
  // Three and a half words of 8 bytes, so the digest ends inside the fourth word.
  static constexpr size_t kDigest = 28;
  static const std::array<Word, kWords> kStart;
};

struct Sha512_256 : Sha512 {
  static constexpr size_t kDigest = 32;
  static const std::array<Word, kWords> kStart;
};

}  // namespace sha2

using Sha224 = BlockDigest<sha2::Sha224>;
using Sha256 = BlockDigest<sha2::Sha256>;
using Sha384 = BlockDigest<sha2::Sha384>;
using Sha512 = BlockDigest<sha2::Sha512>;
using Sha512_224 = BlockDigest<sha2::Sha512_224>;
using Sha512_256 = BlockDigest<sha2::Sha512_256>;

}  // namespace tarn::crypto
