// Where a key lies that never leaves its security token (PKCS #11): a text with the path of the token's module and a
// "SECURITY KEY" block, whose values become attributes of the key by the names below.
#pragma once

#include "netlib/pki/formats/cert_ref.h"

namespace tarn::pki {

struct SecurityKeyAttribute {
  static constexpr char kModulePath[] = "PKCS11_DLL_PATH";
  static constexpr char kPublicKey[] = "PKCS11_PUBLIC_KEY_PEM";  // or the certificate
  static constexpr char kPrivateKeyHandle[] = "PKCS11_PRIVATE_KEY_HANDLE";
};

// Both return kNoSuchAttribute when something is missing; the reader also the codes of PEM, DER and keys.
[[nodiscard]] int SecurityKeyRead(std::string_view text, CertificateWithKey& item);
[[nodiscard]] int SecurityKeyWrite(const CertificateWithKey& item, ByteString& out);

}  // namespace tarn::pki
