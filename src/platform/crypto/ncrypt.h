// The functions of "Ncrypt.dll": keys of RSA and of the NIST curves in key stores, the work done by
// libcrypto. The library reaches them only through the module table. All return a CryptoStatus.
//
//   NCryptOpenStorageProvider(&store, kSoftwareKeyStore);
//   NCryptImportKey(store, u"RSAPUBLICBLOB", nullptr, &key, blob, length, 0);
//   NCryptVerifySignature(key, &padding, digest, digest_length, signature, length, NCryptFlag::kPkcs1);
//   NCryptFreeObject(key);
//   NCryptFreeObject(store);
#pragma once

#include <openssl/types.h>

#include "platform/crypto/handles.h"
#include "platform/crypto/secrets.h"

namespace tarn::platform {

constexpr char16_t kSoftwareKeyStore[] = u"Microsoft Software Key Storage Provider";
// A machine's own chip. There is none here unless a test has one.
constexpr char16_t kPlatformKeyStore[] = u"Microsoft Platform Crypto Provider";

struct NCryptFlag {
  static constexpr uint32_t kNoPadding = 0x01;
  static constexpr uint32_t kPkcs1 = 0x02;
  static constexpr uint32_t kOaep = 0x04;
  static constexpr uint32_t kPss = 0x08;
  static constexpr uint32_t kDoNotFinalize = 0x400;
  static constexpr uint32_t kPersist = 0x80000000;
};

struct NCryptExportPolicy {
  static constexpr uint32_t kAllowPlaintextExport = 0x02;
  static constexpr uint32_t kAllowAll = 0x0F;
};

int NCryptOpenStorageProvider(CryptoHandle* provider, const char16_t* name);
int NCryptFreeObject(CryptoHandle object);  // a provider, a key or a secret

// A named key stays in its store; one without a name lives as long as its handle. Algorithms: RSA,
// ECDSA_P256, ECDSA_P384, ECDSA_P521. The key can be used after NCryptFinalizeKey.
int NCryptCreatePersistedKey(CryptoHandle provider, CryptoHandle* key, const char16_t* algorithm,
                             const char16_t* name);
int NCryptFinalizeKey(CryptoHandle key);
int NCryptOpenKey(CryptoHandle provider, CryptoHandle* key, const char16_t* name);
int NCryptDeleteKey(CryptoHandle key);  // from its store, and the handle

//   Length                 of an RSA key that is not finalised, in bits
//   Export Policy          NCryptExportPolicy; 0 at first: the private part stays inside
//   PCP_MIGRATIONPASSWORD  of a key in the platform's store: set before it is finalised, and again to export it
int NCryptSetProperty(CryptoHandle object, const char16_t* name, const void* value, uint32_t length,
                      uint32_t flags);
int NCryptGetProperty(CryptoHandle object, const char16_t* name, uint8_t* value, uint32_t size,
                      uint32_t* length);

// Blobs are those of key_blob.h: RSAPUBLICBLOB, RSAPRIVATEBLOB, RSAFULLPRIVATEBLOB, ECCPUBLICBLOB,
// ECCPRIVATEBLOB. Numbers that a private key's blob lacks are computed, and so is the point of a curve when
// it is all zeros.
int NCryptImportKey(CryptoHandle provider, const char16_t* type, const char16_t* name, CryptoHandle* key,
                    const uint8_t* blob, uint32_t length, uint32_t flags);
int NCryptExportKey(CryptoHandle key, const char16_t* type, uint8_t* output, uint32_t size, uint32_t* result);

// A key of libcrypto's behind a handle, for certificates that bring theirs along; its private part stays inside. 0 for a
// kind of key that the stores don't hold.
CryptoHandle AdoptNcryptKey(const std::shared_ptr<EVP_PKEY>& pair);

// How RSA wraps what it signs or encrypts; curves take none. Without a hash a PKCS #1 signature has no
// DigestInfo.
struct NCryptPadding {
  const char16_t* hash = nullptr;
  const uint8_t* label = nullptr;  // of OAEP
  uint32_t label_length = 0;
  uint32_t salt_length = 0;  // of PSS
};

// Without an output, `result` gets the length that it needs at most.
int NCryptSignHash(CryptoHandle key, const NCryptPadding* padding, const uint8_t* digest, uint32_t length,
                   uint8_t* signature, uint32_t size, uint32_t* result, uint32_t flags);
int NCryptVerifySignature(CryptoHandle key, const NCryptPadding* padding, const uint8_t* digest,
                          uint32_t length, const uint8_t* signature, uint32_t signature_length,
                          uint32_t flags);
int NCryptEncrypt(CryptoHandle key, const uint8_t* data, uint32_t length, const NCryptPadding* padding,
                  uint8_t* output, uint32_t size, uint32_t* result, uint32_t flags);
int NCryptDecrypt(CryptoHandle key, const uint8_t* data, uint32_t length, const NCryptPadding* padding,
                  uint8_t* output, uint32_t size, uint32_t* result, uint32_t flags);

int NCryptSecretAgreement(CryptoHandle own_key, CryptoHandle peer_key, CryptoHandle* secret);
int NCryptDeriveKey(CryptoHandle secret, const char16_t* function, const KdfBufferList* parameters,
                    uint8_t* key, uint32_t size, uint32_t* result);

// For tests: while it lives, the machine has the chip behind kPlatformKeyStore, with no keys at first.
class PlatformKeyChip {
 public:
  PlatformKeyChip();
  ~PlatformKeyChip();
  PlatformKeyChip(const PlatformKeyChip&) = delete;
  PlatformKeyChip& operator=(const PlatformKeyChip&) = delete;
};

}  // namespace tarn::platform
