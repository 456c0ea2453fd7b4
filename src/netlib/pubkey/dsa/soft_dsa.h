// DsaAlgorithm by the library's own engine.
#pragma once

#include "netlib/pubkey/dsa/dsa_engine.h"
#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

// The engine signs and verifies with its own state; imported_ only serves GetKeyData.
class SoftDsa : public DsaAlgorithm {
 public:
  DsaKeyData& GetKeyData() override { return imported_; }
  [[nodiscard]] int ImportKey(const DsaKeyData& key) override;
  [[nodiscard]] int SetKeySize(int bits, DsaKeyData& key) override;
  [[nodiscard]] int Verify(ByteView digest, ByteView signature, bool* valid) override {
    return engine_.VerifySignature(digest, signature, valid);
  }
  [[nodiscard]] int Sign(ByteView digest, ByteString& signature) override {
    return engine_.CreateSignature(digest, signature);
  }
  [[nodiscard]] int Reset() override;

 private:
  DsaEngine engine_;
  // Written by ImportKey. A key made by SetKeySize goes to the caller's argument and leaves this
  // as it was.
  DsaKeyData imported_;
};

}  // namespace tarn::pubkey
