// EccAlgorithm by the platform's key store, which serves the NIST curves P-256, P-384 and P-521 and no EdDSA.
#pragma once

#include "netlib/pubkey/cng/ncrypt_handle.h"
#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

class CngEcc : public EccAlgorithm {
 public:
  CngEcc() = default;
  // With a key that stays in its store, and what is known of it outside.
  CngEcc(NcryptHandle stored, const EcKeyData& public_key) : key_(std::move(stored)), data_(public_key) {}

  EcKeyData& GetKeyData() override { return data_; }
  [[nodiscard]] int ImportKey(const EcKeyData& key) override;
  // Replaces the key with a new one, made by the platform, and copies it out.
  [[nodiscard]] int GenerateKey(int curve_id, EcKeyData& key);

  [[nodiscard]] int Verify(ByteView digest, ByteView signature, bool* valid) override;
  [[nodiscard]] int Sign(ByteView digest, ByteString& signature) override;
  [[nodiscard]] int EdDsaVerify(ByteView message, ByteView signature, bool prehashed, ByteView context,
                                bool* valid) override;
  [[nodiscard]] int EdDsaSign(ByteView message, bool prehashed, ByteView context,
                              ByteString& signature) override;
  [[nodiscard]] int DeriveSharedSecret(const EcKeyData& peer, int kdf, const EcdhKdfInput& input,
                                       ByteString& out) override;
  // The platform takes its own default hash, whatever is named here.
  [[nodiscard]] int DeriveSharedSecretKdf(const EcKeyData& peer, const char* hash_name,
                                          const ConcatKdfInput& input, ByteString& out) override;
  [[nodiscard]] int ComputePublicKey(EcKeyData& key) override;

 private:
  int Agree(const EcKeyData& peer, NcryptHandle& secret) const;

  NcryptHandle key_;
  EcKeyData data_;
};

}  // namespace tarn::pubkey
