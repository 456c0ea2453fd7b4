// RIPEMD-160 (ISO/IEC 10118-3). BlockDigest says how it is used.
#pragma once

#include "netlib/crypto/primitives/sha1.h"

namespace tarn::crypto {

struct Ripemd160Algorithm : Sha1Algorithm {
  static constexpr std::endian kOrder = std::endian::little;
  static void Compress(Word* words, const uint8_t* blocks, size_t count);
};

using Ripemd160 = BlockDigest<Ripemd160Algorithm>;

}  // namespace tarn::crypto
