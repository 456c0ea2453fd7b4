// XTS-AES (IEEE 1619) with a key for the data and another one for the tweaks. Every piece of a message begins a data
// unit.
#pragma once

#include "netlib/base/bytes/byte_view.h"
#include "netlib/crypto/cipher/cipher_run.h"
#include "netlib/crypto/primitives/aes.h"

namespace tarn::crypto {

class XtsRun : public CipherRun {
 public:
  // The key has 32 or 64 bytes, half of them for each part. Data units have at least 16 bytes, counted in whole blocks.
  XtsRun(ByteView key, bool decrypts, uint64_t first_unit, size_t unit_length);
  ~XtsRun() override;

  size_t Unit() const override { return kAesBlock; }
  // CryptoError::kNotWholeBlocks when the last data unit is shorter than a block.
  int Crypt(std::span<uint8_t> data, bool final) override;

 private:
  AesKeySchedule data_key_, tweak_key_;
  const bool decrypts_;
  uint64_t unit_;
  const size_t unit_length_;
};

}  // namespace tarn::crypto
