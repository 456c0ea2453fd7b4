// A block cipher with its key, for one direction: what the modes run on, whichever cipher it is.
#pragma once

#include <memory>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

class BlockCipher {
 public:
  virtual ~BlockCipher() = default;

  virtual size_t BlockSize() const = 0;                  // in bytes
  virtual void Crypt(uint8_t* data, size_t blocks) = 0;  // in place
};

struct BlockCipherForm {
  size_t block = 16;    // in bytes, of Rijndael and XXTEA
  int tea_cycles = 64;  // of TEA and XTEA
  bool is_xtea_as_published = false;
};

// The algorithm is a LocalCipher, the key has a length that it allows. Null for one that has no blocks.
std::unique_ptr<BlockCipher> MakeBlockCipher(int algorithm, ByteView key, const BlockCipherForm& form,
                                             bool decrypts);

}  // namespace tarn::crypto
