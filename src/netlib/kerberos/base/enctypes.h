// Encryption, checksums and keys as Kerberos has them for each encryption type (RFC 3961, 3962, 4757, 8009).
//
//   KrbKey key;
//   if (int error = KrbStringToKey(KrbEnctype::kAes256Sha1, password, "EXAMPLE.COMann", {}, &key, owner)) return error;
//   if (int error = KrbEncrypt(key, KrbUsage::kTimestamp, plaintext, ciphertext, owner)) return error;
//
// Outputs are replaced, and of no use after a failure. The texts of kWrongKey and kUnknownType become the owner's last
// error. Any thread.
#pragma once

#include <string>
#include <string_view>

#include "netlib/base/component/component_base.h"
#include "netlib/kerberos/base/errors.h"

namespace tarn {

struct KrbEnctype {
  enum : int {
    kNone = -1,
    kDesCbcMd5 = 3,
    kAes128Sha1 = 17,
    kAes256Sha1 = 18,
    kAes128Sha256 = 19,
    kAes256Sha384 = 20,
    kRc4 = 23,
  };
};

// "aes256-cts-hmac-sha1-96", in any case; kNone for another name.
int KrbEnctypeFromName(std::string_view name);
const char* KrbEnctypeName(int enctype);     // or "Unknown"
std::string KrbEnctypeLogText(int enctype);  // "AES256-CTS-HMAC-SHA1-96 (18)"
int KrbKeySize(int enctype);                 // in bytes; 0 for an unknown type

struct KrbKey {
  KrbKey() { bytes.MakeSecure(); }

  int enctype = KrbEnctype::kNone;
  String bytes;
};

// What a key is used for: each use has keys of its own, derived from it (RFC 4120, 7.5.1, and RFC 4121, 2).
struct KrbUsage {
  enum : int {
    kTimestamp = 1,
    kTicket = 2,
    kAsReply = 3,
    kTgsChecksum = 6,
    kTgsAuthenticator = 7,
    kTgsReply = 8,
    kAuthenticator = 11,
    kApReply = 12,
    kAcceptorSeal = 22,
    kAcceptorSign = 23,
    kInitiatorSeal = 24,
    kInitiatorSign = 25,
  };
};

// The AES types can't encrypt nothing: CryptoError::kNothingToSteal. des-cbc-md5 leaves its padding behind the plaintext.
[[nodiscard]] int KrbEncrypt(const KrbKey& key, int usage, ByteView plaintext, ByteString& out,
                             ComponentBase& owner);
[[nodiscard]] int KrbDecrypt(const KrbKey& key, int usage, ByteView ciphertext, ByteString& out,
                             ComponentBase& owner);

// The parameters are the KDC's: the number of iterations, or nothing.
[[nodiscard]] int KrbStringToKey(int enctype, std::string_view password, std::string_view salt,
                                 ByteView parameters, KrbKey* key, ComponentBase& owner);
[[nodiscard]] int KrbMakeRandomKey(int enctype, KrbKey* key, ComponentBase& owner);

// With its number (RFC 3961, 8). Keyed for the AES types only; an unknown type has none, and the number 0.
[[nodiscard]] int KrbChecksum(const KrbKey& key, int usage, ByteView data, ByteString& out, int* type);

[[nodiscard]] int KrbRandomUInt31(uint32_t* number);  // with four significant bytes

}  // namespace tarn
