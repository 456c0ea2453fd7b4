// The library's own RSA: one key, and what is done with it. Formats and messages are those of RFC 8017; the
// result codes stand in PubkeyError, and arguments are those of RsaAlgorithm.
//
// Times depend on the numbers, but private operations work on random ones.
#pragma once

#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

class RsaEngine {
 public:
  // Takes a public or a private key; missing numbers of a private one are computed. After a failure the
  // engine has no key.
  [[nodiscard]] int ImportKey(const RsaKeyData& key);
  // Makes a key of the current size unless there is one, and copies it out.
  [[nodiscard]] int GenerateKey(RsaKeyData& key);
  void Reset() { key_.Clear(); }
  void SetKeySize(int bits) { key_bits_ = bits; }

  [[nodiscard]] int Sign(ByteView digest, const char* hash_name, const RsaSignaturePadding& padding,
                         ByteString& signature);
  [[nodiscard]] int Verify(ByteView digest, const char* hash_name, ByteView signature,
                           const RsaSignaturePadding& padding, bool* valid);
  [[nodiscard]] int Encrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out);
  [[nodiscard]] int Decrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out);
  [[nodiscard]] int DecryptTlsSecret(ByteView data, int version, TlsSecretBytes secret);

 private:
  int ModulusBits() const;
  int ModulusLength() const { return (ModulusBits() + 7) / 8; }

  int CheckDigest(ByteView digest, ByteView digest_info) const;
  int RawPublic(ByteView data, ByteString& out) const;  // m ^ e modulo n, as long as the modulus
  // c ^ d modulo n. Who asks for it can't choose the number that the key really works on.
  int PrivateOperation(ByteView data, BigInteger& result) const;
  int PrivatePower(const BigInteger& input, BigInteger& result) const;

  RsaKeyData key_;
  int key_bits_ = 1024;  // of the next new key
};

// Computes dp, dq and q_inverse where a private key lacks them.
[[nodiscard]] int RsaKeyCompleteCrt(RsaKeyData& key);

}  // namespace tarn::pubkey
