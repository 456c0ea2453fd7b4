// An XTS-AES key on the platform: through its XTS-AES where it has that, else over its single AES blocks.
#pragma once

#include "netlib/crypto/cng/cng_key.h"

namespace tarn::crypto {

class CngKeyHandles {
 public:
  // Both halves of the key. Data units count from 0 and have 512 bytes until they are set.
  [[nodiscard]] int LoadXtsKey(ByteView key);
  // Counted in whole blocks of 16 bytes; fewer are kPlatformDataLength.
  [[nodiscard]] int SetUnitLength(int bytes);
  void SetUnit(uint64_t unit) { unit_ = unit; }

  // In place, from the beginning of the next data unit on. A last unit that doesn't fill whole blocks steals
  // ciphertext; one shorter than a block is kPlatformDataLength.
  [[nodiscard]] int XtsCrypt(bool encrypt, std::span<uint8_t> data);

  // One data unit by its number.
  [[nodiscard]] int XtsCryptUnit(bool encrypt, uint64_t unit, std::span<uint8_t> data);

  void Close();

 private:
  int CryptOverBlocks(bool encrypt, std::span<uint8_t> data);

  CngKey data_key_;
  CngKey tweak_key_;  // without the platform's XTS-AES only
  bool is_native_ = false;
  uint64_t unit_ = 0;
  size_t unit_length_ = 0;
};

}  // namespace tarn::crypto
