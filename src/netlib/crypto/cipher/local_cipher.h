// The library's own ciphers by the numbers that they have here, and the sizes that each one takes.
#pragma once

#include <cstdint>

namespace tarn::crypto {

struct LocalCipher {
  enum : int {
    kAes = 0,
    kDes = 1,
    kTripleDes = 2,
    kCast5 = 3,
    kBlowfish = 4,
    kTwofish = 5,
    kIdea = 6,
    kRc4 = 7,
    kRc2 = 8,
    kTea = 9,
    kXtea = 10,
    kXxtea = 11,
    kAesGcm = 12,
    kRijndael = 13,
    kChaCha20 = 14,
    kChaCha20Poly1305 = 15,
    kSalsa20 = 16,
    kAesOcb = 17,
  };
};

enum class CipherKind { kBlocks, kStream, kAead };

struct BitRange {
  int least, most, step;

  bool Holds(int64_t bits) const { return bits >= least && bits <= most && (bits - least) % step == 0; }
};

struct LocalCipherRow {
  int algorithm;
  CipherKind kind;
  int block;  // in bits, unless an option says another
  BitRange keys;
  BitRange blocks;  // also the sizes of an initialisation vector
};

const LocalCipherRow* FindLocalCipher(int algorithm);  // null for another number

}  // namespace tarn::crypto
