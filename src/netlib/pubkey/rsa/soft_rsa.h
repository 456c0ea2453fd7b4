// RsaAlgorithm by the library's own engine.
#pragma once

#include "netlib/pubkey/rsa/rsa_engine.h"

namespace tarn::pubkey {

class SoftRsa : public RsaAlgorithm {
 public:
  RsaKeyData& GetKeyData() override { return imported_; }
  [[nodiscard]] int ImportKey(const RsaKeyData& key) override;
  [[nodiscard]] int SetKeySize(int bits, RsaKeyData& key) override;
  [[nodiscard]] int Verify(ByteView digest, ByteView signature, const char* hash_name,
                           const RsaSignaturePadding& padding, bool* valid) override {
    return engine_.Verify(digest, hash_name, signature, padding, valid);
  }
  [[nodiscard]] int Sign(ByteView digest, const char* hash_name, const RsaSignaturePadding& padding,
                         ByteString& signature) override {
    return engine_.Sign(digest, hash_name, padding, signature);
  }
  [[nodiscard]] int Encrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) override {
    return engine_.Encrypt(data, padding, out);
  }
  [[nodiscard]] int Decrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) override {
    return engine_.Decrypt(data, padding, out);
  }
  [[nodiscard]] int DecryptTlsSecret(ByteView data, int version, TlsSecretBytes secret) override {
    return engine_.DecryptTlsSecret(data, version, secret);
  }
  [[nodiscard]] int Reset() override;
  [[nodiscard]] int CompleteKey(RsaKeyData& key) override { return RsaKeyCompleteCrt(key); }

 private:
  RsaEngine engine_;
  RsaKeyData imported_;
};

}  // namespace tarn::pubkey
