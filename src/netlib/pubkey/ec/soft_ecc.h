// EccAlgorithm by the library's own engine.
#pragma once

#include "netlib/pubkey/ec/ec_engine.h"

namespace tarn::pubkey {

// Passes signing, verification and key agreement on to an engine that it owns, and returns the
// engine's result codes unchanged. ImportKey has to come first, since the other calls bring at
// most the peer's key and rely on the engine for one's own. ComputePublicKey stands apart: it
// works on the caller's key and touches neither member.
class SoftEcc : public EccAlgorithm {
 public:
  // Gives the copy kept here. Changes made through the reference are not handed on to the engine;
  // ImportKey does that.
  EcKeyData& GetKeyData() override { return imported_; }
  [[nodiscard]] int ImportKey(const EcKeyData& key) override {
    // The copy is set whatever the engine answers, so GetKeyData shows the key offered last, even
    // if it was refused.
    imported_ = key;
    return engine_.ImportKey(key);
  }
  [[nodiscard]] int Verify(ByteView digest, ByteView signature, bool* valid) override {
    return engine_.VerifySignature(digest, signature, valid);
  }
  [[nodiscard]] int Sign(ByteView digest, ByteString& signature) override {
    return engine_.CreateSignature(digest, signature);
  }
  [[nodiscard]] int EdDsaVerify(ByteView message, ByteView signature, bool prehashed, ByteView context,
                                bool* valid) override {
    return engine_.EdDsaVerify(message, signature, prehashed, context, valid);
  }
  [[nodiscard]] int EdDsaSign(ByteView message, bool prehashed, ByteView context,
                              ByteString& signature) override {
    return engine_.EdDsaSign(message, prehashed, context, signature);
  }
  [[nodiscard]] int DeriveSharedSecret(const EcKeyData& peer, int kdf, const EcdhKdfInput& input,
                                       ByteString& out) override {
    return engine_.DeriveKey(peer, kdf, input, out);
  }
  [[nodiscard]] int DeriveSharedSecretKdf(const EcKeyData& peer, const char* hash_name,
                                          const ConcatKdfInput& input, ByteString& out) override {
    return engine_.DeriveKeyConcat(peer, hash_name, input, out);
  }
  [[nodiscard]] int ComputePublicKey(EcKeyData& key) override { return key.ComputePublicKey(); }

 private:
  EcEngine engine_;
  EcKeyData imported_;
};

}  // namespace tarn::pubkey
