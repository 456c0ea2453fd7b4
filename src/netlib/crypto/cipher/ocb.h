// AES-OCB (RFC 7253). A nonce must never serve two messages under one key.
#pragma once

#include <vector>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/crypto/cipher/cipher_run.h"
#include "netlib/crypto/primitives/aes.h"

namespace tarn::crypto {

class OcbRun : public AeadRun {
 public:
  static constexpr size_t kMaxNonce = 15;

  // The key is one of AES's, the nonce has 1 to 15 bytes. The tag's length in bytes changes the whole message.
  OcbRun(ByteView key, ByteView nonce, ByteView auth_data, size_t tag_length, bool decrypts);
  ~OcbRun() override;

  size_t Unit() const override { return kAesBlock; }
  int Crypt(std::span<uint8_t> data, bool final) override;
  void GetTag(uint8_t* tag) override;

 private:
  using Block = std::array<uint8_t, kAesBlock>;

  Block Encrypted(Block block) const;
  // Moves the offset on by the block with this number, which counts from 1.
  void NextOffset(Block& offset, uint64_t number);
  void StartOffset(ByteView nonce, size_t tag_length);
  void HashAuthData(ByteView auth_data);
  void CryptEnd(std::span<uint8_t> data);

  AesKeySchedule key_, inverse_key_;
  const bool decrypts_;
  Block star_, dollar_;         // the RFC's L_* and L_$
  std::vector<Block> doubled_;  // and L_0, L_1 and so on, as far as they were needed
  Block offset_ = {}, checksum_ = {}, auth_sum_ = {};
  uint64_t blocks_ = 0;
};

}  // namespace tarn::crypto
