// What stands behind the handles of key pairs, of Bcrypt and Ncrypt alike: each algorithm is a KeyPair, and a
// row in a table that says how one is made. Operations return a CryptoStatus; what an algorithm can't do is
// kNotSupported.
#pragma once

#include <openssl/types.h>

#include <memory>
#include <string>
#include <string_view>

#include "platform/crypto/providers.h"
#include "platform/crypto/secrets.h"

namespace tarn::platform {

using ByteSpan = std::span<const uint8_t>;

// How RSA wraps what it signs or encrypts.
struct RsaWrapping {
  enum Kind { kNone, kBare, kPkcs1, kOaep, kPss } kind = kNone;
  std::u16string_view hash = {};  // none: a PKCS #1 signature without DigestInfo
  ByteSpan label = {};
  int salt_length = 0;
};

class KeyPair : public AlgorithmKey {
 public:
  // Makes the numbers of a key that was only created; until then properties say what it will be like.
  virtual int Finalize() { return CryptoStatus::kNotSupported; }
  virtual int Export(std::u16string_view, KeyBytes&) const { return CryptoStatus::kNotSupported; }
  virtual int Sign(const RsaWrapping&, ByteSpan, KeyBytes&) const { return CryptoStatus::kNotSupported; }
  virtual int Verify(const RsaWrapping&, ByteSpan, ByteSpan) const { return CryptoStatus::kNotSupported; }
  virtual int Encrypt(const RsaWrapping&, ByteSpan, KeyBytes&) const { return CryptoStatus::kNotSupported; }
  virtual int Decrypt(const RsaWrapping&, ByteSpan, KeyBytes&) const { return CryptoStatus::kNotSupported; }
  // The shared secret, the most significant byte first.
  virtual int Agree(const KeyPair&, KeyBytes&) const { return CryptoStatus::kNotSupported; }
  virtual size_t OutputLength() const {
    return 0;
  }  // at most, of whatever the key signs, encrypts or decrypts
};

struct KeyPairAlgorithm {
  std::u16string_view name;
  // Null for a size that the algorithm doesn't have; 0 is its usual one.
  std::shared_ptr<KeyPair> (*create)(std::u16string_view name, uint32_t bits);
  // Null when the blob isn't one of this algorithm's.
  std::shared_ptr<KeyPair> (*import)(std::u16string_view type, ByteSpan blob);
  // Null for a key of another algorithm.
  std::shared_ptr<KeyPair> (*adopt)(const std::shared_ptr<EVP_PKEY>& pair) = nullptr;
};

extern const KeyPairAlgorithm kDsaAlgorithm, kDhAlgorithm;   // of Bcrypt
extern const KeyPairAlgorithm kRsaAlgorithm, kEccAlgorithm;  // of Ncrypt

// The shared secret of two pairs behind a handle of its own, and keys from it.
int AgreeOnSecret(const KeyPair& own, const KeyPair& peer, CryptoHandle* secret);
int DeriveKey(CryptoHandle secret, std::u16string_view function, const KdfBufferList* parameters,
              uint8_t* key, uint32_t size, uint32_t* result);
bool CloseSecret(CryptoHandle secret);

// Copies a result to where the caller wants it, or says only how long it is.
int GiveOut(ByteSpan bytes, uint8_t* output, uint32_t size, uint32_t* result);

}  // namespace tarn::platform
