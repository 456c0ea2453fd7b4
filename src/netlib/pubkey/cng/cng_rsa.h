// RsaAlgorithm by the platform's key store. Without a key its operations return kNoKeyHandle. It can't tell
// apart the hashes of OAEP and its mask, and knows no DigestInfo for SHA-224.
#pragma once

#include "netlib/pubkey/cng/ncrypt_handle.h"
#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

class CngRsa : public RsaAlgorithm {
 public:
  CngRsa() = default;
  // With a key that stays in its store, and what is known of it outside.
  CngRsa(NcryptHandle stored, const RsaKeyData& public_key) : key_(std::move(stored)), data_(public_key) {}

  RsaKeyData& GetKeyData() override { return data_; }
  [[nodiscard]] int ImportKey(const RsaKeyData& key) override;
  [[nodiscard]] int SetKeySize(int bits, RsaKeyData& key) override;
  [[nodiscard]] int Verify(ByteView digest, ByteView signature, const char* hash_name,
                           const RsaSignaturePadding& padding, bool* valid) override;
  [[nodiscard]] int Sign(ByteView digest, const char* hash_name, const RsaSignaturePadding& padding,
                         ByteString& signature) override;
  [[nodiscard]] int Encrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) override;
  [[nodiscard]] int Decrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) override;
  [[nodiscard]] int DecryptTlsSecret(ByteView data, int version, TlsSecretBytes secret) override;
  [[nodiscard]] int Reset() override;
  [[nodiscard]] int CompleteKey(RsaKeyData& key) override;

 private:
  int ExportFullKey(RsaKeyData& key) const;

  NcryptHandle key_;
  RsaKeyData data_;
};

}  // namespace tarn::pubkey
