// What a CryptoAlgorithm holds once RSA, DSA or elliptic curves are selected: one object with one key, the
// library's own or the platform's. One thread at a time.
//
//   std::unique_ptr<RsaAlgorithm> rsa = …;
//   if (int error = rsa->ImportKey(key)) return error;
//   if (int error = rsa->Sign(digest, "SHA256", RsaSignaturePadding::Pss(), signature)) return error;
//
// Every operation returns 0 or one of PubkeyError's codes, CryptoError's codes or the platform's statuses.
// What it makes replaces what the output held. A signature that does not fit is no error: `valid` is then
// false. Names of hashes may be null.
#pragma once

#include "netlib/pubkey/records/dsa_key_data.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/rsa_key_data.h"

namespace tarn::pubkey {

struct RsaSignaturePadding {
  static constexpr int kDigestLength = -1;

  bool pss = false;                 // else PKCS #1 v1.5
  int salt_length = kDigestLength;  // of PSS
  bool check_digest_info = true;    // when verifying PKCS #1 v1.5

  static constexpr RsaSignaturePadding Pss(int salt_length = kDigestLength) { return {true, salt_length}; }
};

struct RsaEncryptionPadding {
  bool oaep = false;  // else PKCS #1 v1.5
  ByteView label = {};
  const char* hash_name = nullptr;       // "SHA1" without
  const char* mgf1_hash_name = nullptr;  // "SHA1" without; the platform takes the other one
};

using TlsSecretBytes = std::span<uint8_t, 48>;

class RsaAlgorithm {
 public:
  virtual ~RsaAlgorithm() = default;

  virtual RsaKeyData& GetKeyData() = 0;  // what ImportKey was last given
  [[nodiscard]] virtual int ImportKey(const RsaKeyData& key) = 0;
  // Makes a key of that size unless the object holds one, and copies it out.
  [[nodiscard]] virtual int SetKeySize(int bits, RsaKeyData& key) = 0;
  [[nodiscard]] virtual int Verify(ByteView digest, ByteView signature, const char* hash_name,
                                   const RsaSignaturePadding& padding, bool* valid) = 0;
  [[nodiscard]] virtual int Sign(ByteView digest, const char* hash_name, const RsaSignaturePadding& padding,
                                 ByteString& signature) = 0;
  [[nodiscard]] virtual int Encrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) = 0;
  // With PKCS #1 v1.5 the result tells whether the padding was right. Who answers a peer must not show that, neither in
  // words nor in time: a peer that can ask often enough learns any message by it (Bleichenbacher, 1998). TLS has an
  // operation of its own.
  [[nodiscard]] virtual int Decrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) = 0;
  // The pre-master secret of a TLS client (RFC 5246, 7.4.7.1). `secret` holds random bytes and becomes what the client
  // sent, when that has the right form and begins with the version. Neither the result nor the time tells which it is.
  [[nodiscard]] virtual int DecryptTlsSecret(ByteView data, int version, TlsSecretBytes secret) = 0;
  [[nodiscard]] virtual int Reset() = 0;
  // Fills the numbers that speed up the private operation, where the record lacks them.
  [[nodiscard]] virtual int CompleteKey(RsaKeyData& key) = 0;
};

class DsaAlgorithm {
 public:
  virtual ~DsaAlgorithm() = default;

  virtual DsaKeyData& GetKeyData() = 0;
  [[nodiscard]] virtual int ImportKey(const DsaKeyData& key) = 0;
  [[nodiscard]] virtual int SetKeySize(int bits, DsaKeyData& key) = 0;  // as RsaAlgorithm's
  [[nodiscard]] virtual int Verify(ByteView digest, ByteView signature, bool* valid) = 0;
  [[nodiscard]] virtual int Sign(ByteView digest, ByteString& signature) = 0;  // r, then s
  [[nodiscard]] virtual int Reset() = 0;
};

// How a shared secret becomes a key. The numbers up to kHmacMd5 stand for a hash of prepend, secret and
// append.
struct EcdhKdf {
  enum : int {
    kSha1 = 0,
    kSha256 = 1,
    kSha384 = 2,
    kSha512 = 3,
    kMd2 = 4,
    kMd4 = 5,
    kMd5 = 6,
    kHmacSha1 = 7,
    kHmacSha256 = 8,
    kHmacSha384 = 9,
    kHmacSha512 = 10,
    kHmacMd5 = 11,
    kTlsPrf = 12,  // of TLS 1.0; prepend is the label, append the 64 bytes of the seed
    kRaw = 99,     // the secret itself
  };
};

struct EcdhKdfInput {
  ByteView prepend = {};
  ByteView append = {};
  ByteView hmac_key = {};
};

// What both sides say about the key of SP 800-56A's concatenation function; the first three must be there.
struct ConcatKdfInput {
  ByteView algorithm_id, party_u_info, party_v_info;
  ByteView supp_pub_info = {};
  ByteView supp_priv_info = {};
};

class EccAlgorithm {
 public:
  virtual ~EccAlgorithm() = default;

  virtual EcKeyData& GetKeyData() = 0;
  [[nodiscard]] virtual int ImportKey(const EcKeyData& key) = 0;
  [[nodiscard]] virtual int Verify(ByteView digest, ByteView signature, bool* valid) = 0;
  [[nodiscard]] virtual int Sign(ByteView digest, ByteString& signature) = 0;  // r, then s
  // With `prehashed` the message is its own SHA-512 or SHAKE256 digest of 64 bytes.
  [[nodiscard]] virtual int EdDsaVerify(ByteView message, ByteView signature, bool prehashed,
                                        ByteView context, bool* valid) = 0;
  [[nodiscard]] virtual int EdDsaSign(ByteView message, bool prehashed, ByteView context,
                                      ByteString& signature) = 0;
  [[nodiscard]] virtual int DeriveSharedSecret(const EcKeyData& peer, int kdf, const EcdhKdfInput& input,
                                               ByteString& out) = 0;
  [[nodiscard]] virtual int DeriveSharedSecretKdf(const EcKeyData& peer, const char* hash_name,
                                                  const ConcatKdfInput& input, ByteString& out) = 0;
  [[nodiscard]] virtual int ComputePublicKey(EcKeyData& key) = 0;  // when only the private part is there
};

}  // namespace tarn::pubkey
