// MD4 (RFC 1320). BlockDigest says how it is used.
#pragma once

#include "netlib/crypto/primitives/md5.h"

namespace tarn::crypto {

struct Md4Algorithm : Md5Algorithm {
  static void Compress(Word* words, const uint8_t* blocks, size_t count);
};

using Md4 = BlockDigest<Md4Algorithm>;

}  // namespace tarn::crypto
