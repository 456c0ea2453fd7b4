// The functions of "Bcrypt.dll": digests, HMACs, ciphers, key derivation and random bytes, the work done by
// libcrypto. The library reaches them only through the module table. All return a CryptoStatus.
//
//   BCryptOpenAlgorithmProvider(&sha256, u"SHA256", nullptr, 0);
//   BCryptCreateHash(sha256, &hash, nullptr, 0, 0);
//   BCryptHashData(hash, data, length);
//   BCryptFinishHash(hash, digest, 32);
//   BCryptDestroyHash(hash);
//   BCryptCloseAlgorithmProvider(sha256, 0);
//
// A provider serves any number of threads, a hash or a key one at a time. What was made from a provider needs it
// no longer.
#pragma once

#include <cstdint>

#include "platform/crypto/handles.h"
#include "platform/crypto/secrets.h"
#include "platform/crypto/status.h"

namespace tarn::platform {

struct BCryptFlag {
  static constexpr uint32_t kUseSystemPreferredRng = 0x02;
  static constexpr uint32_t kHmac = 0x08;
  static constexpr uint32_t kReusable = 0x20;
};

// Algorithms: SHA1, SHA256, SHA384, SHA512, MD5 (with kHmac for keyed ones), AES, 3DES, XTS-AES, DSA, DH.
int BCryptOpenAlgorithmProvider(CryptoHandle* algorithm, const char16_t* name, const char16_t* implementation,
                                uint32_t flags);
int BCryptCloseAlgorithmProvider(CryptoHandle algorithm, uint32_t flags);

// Of a provider or a key; numbers are 32 bits, texts end with a zero. Without a buffer, the length alone.
//   ObjectLength        of a cipher: the memory that a key's import wants
//   ChainingMode        of a cipher: ChainingModeCBC, ChainingModeECB, ChainingModeCFB or ChainingModeGCM, for
//                       the keys that are imported from then on
//   MessageBlockLength  the feedback bytes of CFB (1 unless set), the data unit of an XTS-AES key
int BCryptGetProperty(CryptoHandle object, const char16_t* name, uint8_t* value, uint32_t size,
                      uint32_t* length);
int BCryptSetProperty(CryptoHandle object, const char16_t* name, const void* value, uint32_t length);

// A hash made with kReusable begins its next message after each finish, any other is spent.
int BCryptCreateHash(CryptoHandle algorithm, CryptoHandle* hash, const uint8_t* key, uint32_t key_length,
                     uint32_t flags);
int BCryptHashData(CryptoHandle hash, const uint8_t* data, uint32_t length);
int BCryptFinishHash(CryptoHandle hash, uint8_t* digest, uint32_t length);
int BCryptDuplicateHash(CryptoHandle hash, CryptoHandle* copy);
int BCryptDestroyHash(CryptoHandle hash);

// The blob of type "KeyDataBlob" is a header of three 32-bit numbers and the key.
struct BCryptKeyBlob {
  enum : uint32_t { kMagic = 0x4D42444B, kVersion = 1, kHeaderLength = 12 };
};

int BCryptImportKey(CryptoHandle algorithm, const char16_t* type, CryptoHandle* key, uint8_t* object,
                    uint32_t object_length, const uint8_t* blob, uint32_t length);
int BCryptGenerateSymmetricKey(CryptoHandle algorithm, CryptoHandle* key, const uint8_t* secret,
                               uint32_t length);
int BCryptDestroyKey(CryptoHandle key);

// What a GCM key needs with each call. A message in several calls has kChainCalls in all but its last one, which
// gives the tag or checks it; the same record goes through all of them, with data_length 0 at first.
struct BCryptAuthInfo {
  enum : uint32_t { kVersion = 1, kChainCalls = 1 };

  uint32_t size;
  uint32_t version;
  const uint8_t* nonce;
  uint32_t nonce_length;
  const uint8_t* auth_data;
  uint32_t auth_data_length;
  uint8_t* tag;
  uint32_t tag_length;
  uint8_t* mac_context;
  uint32_t mac_context_length;
  uint32_t auth_data_total;
  uint64_t data_length;
  uint32_t flags;
};
static_assert(sizeof(BCryptAuthInfo) == 88);

// Whole blocks (CFB: whole feedback units, GCM: any length), at once or one after the other: the IV is updated in
// place. With XTS-AES it is the number of the first data unit, 8 bytes, the least significant first, and stays.
// The output may be the input; without one, `result` gets the length it would have.
int BCryptEncrypt(CryptoHandle key, const uint8_t* input, uint32_t length, BCryptAuthInfo* info, uint8_t* iv,
                  uint32_t iv_length, uint8_t* output, uint32_t size, uint32_t* result);
int BCryptDecrypt(CryptoHandle key, const uint8_t* input, uint32_t length, BCryptAuthInfo* info, uint8_t* iv,
                  uint32_t iv_length, uint8_t* output, uint32_t size, uint32_t* result);

// Key pairs of DSA and DH. A generated one can be used after BCryptFinalizeKeyPair; a DH key needs its group before
// that, as the property "DHParameters": total length, magic "DHPM" and the prime's length, prime and generator.
// Blobs are those of key_blob.h: DSAPUBLICBLOB, DSAPRIVATEBLOB, DHPUBLICBLOB, DHPRIVATEBLOB.
int BCryptGenerateKeyPair(CryptoHandle algorithm, CryptoHandle* key, uint32_t bits);
int BCryptFinalizeKeyPair(CryptoHandle key);
int BCryptImportKeyPair(CryptoHandle algorithm, const char16_t* type, CryptoHandle* key, const uint8_t* blob,
                        uint32_t length);
int BCryptExportKey(CryptoHandle key, const char16_t* type, uint8_t* output, uint32_t size, uint32_t* result);

// DSA: r and s back to back. kBadSignature when it doesn't fit.
int BCryptSignHash(CryptoHandle key, const uint8_t* digest, uint32_t length, uint8_t* signature,
                   uint32_t size, uint32_t* result);
int BCryptVerifySignature(CryptoHandle key, const uint8_t* digest, uint32_t length, const uint8_t* signature,
                          uint32_t signature_length);

// DH: what both sides know, and a key from it by one of the functions in secrets.h.
int BCryptSecretAgreement(CryptoHandle own_key, CryptoHandle peer_key, CryptoHandle* secret);
int BCryptDeriveKey(CryptoHandle secret, const char16_t* function, const KdfBufferList* parameters,
                    uint8_t* key, uint32_t size, uint32_t* result);
int BCryptDestroySecret(CryptoHandle secret);

// From a provider opened with kHmac; 0 iterations are refused.
int BCryptDeriveKeyPBKDF2(CryptoHandle algorithm, const uint8_t* password, uint32_t password_length,
                          const uint8_t* salt, uint32_t salt_length, uint64_t iterations, uint8_t* key,
                          uint32_t length);

// Fills the buffer, or leaves it as it was. Only from the system's preferred source: no algorithm, flag 2.
int BCryptGenRandom(CryptoHandle algorithm, uint8_t* buffer, uint32_t length, uint32_t flags);

// For tests: while it lives, the platform is an older one that lacks this algorithm, this property, or hashes
// that are reusable ("ReusableHash").
class HiddenFeature {
 public:
  explicit HiddenFeature(const char16_t* name);
  ~HiddenFeature();
  HiddenFeature(const HiddenFeature&) = delete;
  HiddenFeature& operator=(const HiddenFeature&) = delete;
};

}  // namespace tarn::platform
