// AES-GCM (SP 800-38D). A nonce must never serve two messages under one key.
#pragma once

#include "netlib/crypto/cipher/cipher_run.h"
#include "netlib/crypto/cipher/key_stream.h"
#include "netlib/crypto/primitives/aes.h"
#include "netlib/crypto/primitives/ghash.h"

namespace tarn::crypto {

class GcmRun : public AeadRun {
 public:
  // The key is one of AES's, the nonce isn't empty.
  GcmRun(ByteView key, ByteView nonce, ByteView auth_data, bool decrypts);
  ~GcmRun() override;

  // For a message that is longer than the counter reaches CryptoError::kKeyStreamEnds, or kDecryptionStreamEnds.
  int Crypt(std::span<uint8_t> data, bool final) override;
  void GetTag(uint8_t* tag) override;

 private:
  int NextBlocks(uint8_t* stream, size_t blocks);
  Ghash MakeSum() const;

  AesKeySchedule key_;
  Ghash sum_;
  Ghash::Block start_, counter_;
  uint32_t blocks_left_ = 0xFFFFFFFE;
  KeyStream stream_{kAesBlock};
  uint64_t auth_length_, length_ = 0;
  const bool decrypts_;
};

}  // namespace tarn::crypto
