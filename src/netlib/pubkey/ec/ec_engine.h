// The library's own operations with one key on an elliptic curve: signatures and shared secrets. Codes stand in
// PubkeyError, EdDsaError and KeyAgreementError; a signature that does not fit is no error.
#pragma once

#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

class EcEngine {
 public:
  // kEcInvalidKey, and the old key stays, for one without a curve or without any part.
  [[nodiscard]] int ImportKey(const EcKeyData& key);

  // Of a digest: r, then s. With Ed25519 and Ed448 keys the digest must be the 64 bytes of their Ph forms.
  [[nodiscard]] int CreateSignature(ByteView digest, ByteString& signature);
  // Takes r and s back to back, or in DER.
  [[nodiscard]] int VerifySignature(ByteView digest, ByteView signature, bool* valid);

  // Of the message itself, or of its digest with `prehashed`.
  [[nodiscard]] int EdDsaSign(ByteView message, bool prehashed, ByteView context, ByteString& signature);
  [[nodiscard]] int EdDsaVerify(ByteView message, ByteView signature, bool prehashed, ByteView context,
                                bool* valid);

  // What both sides can compute and nobody else; `kdf` is one of EcdhKdf.
  [[nodiscard]] int DeriveKey(const EcKeyData& peer, int kdf, const EcdhKdfInput& input, ByteString& out);
  [[nodiscard]] int DeriveKeyConcat(const EcKeyData& peer, const char* hash_name, const ConcatKdfInput& input,
                                    ByteString& out);

 private:
  int CheckPair();

  EcKeyData key_;
  bool is_pair_ = false;  // key_'s public part is known to be the private one's
};

}  // namespace tarn::pubkey
