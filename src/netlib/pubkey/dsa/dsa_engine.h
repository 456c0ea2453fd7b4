// The library's own DSA (FIPS 186-4, 4.6 and 4.7): one key, and what is done with it. Only digests are
// signed; of a long one the leftmost bits count, as many as q has. The result codes stand in PubkeyError.
#pragma once

#include "netlib/pubkey/records/dsa_key_data.h"

namespace tarn::pubkey {

class DsaEngine {
 public:
  [[nodiscard]] int ImportKey(const DsaKeyData& key);
  // Makes a key of the current size unless there is one, and copies it out.
  [[nodiscard]] int GenerateKey(DsaKeyData& key);
  void Reset() { key_.Clear(); }
  void SetKeySize(int bits) { key_bits_ = bits; }

  // r and s, each as long as q.
  [[nodiscard]] int CreateSignature(ByteView digest, ByteString& signature);
  // Takes both forms of a signature.
  [[nodiscard]] int VerifySignature(ByteView digest, ByteView signature, bool* valid);

 private:
  DsaKeyData key_;
  int key_bits_ = 1024;  // of the next new key
};

}  // namespace tarn::pubkey
