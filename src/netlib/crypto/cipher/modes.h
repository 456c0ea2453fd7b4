// The modes that run on any block cipher: ECB, CBC, CFB, OFB and CTR (SP 800-38A), and CBC with ciphertext stealing
// (its addendum's CS3).
#pragma once

#include <memory>

#include "netlib/crypto/cipher/block_cipher.h"
#include "netlib/crypto/cipher/cipher_run.h"

namespace tarn::crypto {

struct ModeSetup {
  int mode;  // CipherMode
  bool decrypts;
  ByteView iv;                    // CBC fills a short one up with zeros, the others need a whole one
  bool feeds_back_bytes = false;  // CFB and OFB: byte by byte, not in whole blocks
};

// Whether the mode decrypts by the block cipher's inverse; the others only ever encrypt blocks.
bool RunsInverse(int mode);

// To decrypt in a mode that RunsInverse, the cipher must be the one for decryption. Null for another mode.
std::unique_ptr<CipherRun> MakeModeRun(std::unique_ptr<BlockCipher> cipher, const ModeSetup& setup);

}  // namespace tarn::crypto
