// Private keys of PKCS #8, in the clear or encrypted with a password.
#pragma once

#include <string_view>

#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

// A PrivateKeyInfo.
[[nodiscard]] int Pkcs8PrivateKeyParse(ByteView der, pubkey::KeyContainer& key);

// An EncryptedPrivateKeyInfo. kNoSuchForm for a wrong password, a damaged key and an unknown scheme alike;
// CryptoError::kRefusedInFips when FIPS mode excludes its scheme.
[[nodiscard]] int Pkcs8EncryptedKeyParse(ByteView der, std::string_view password, pubkey::KeyContainer& key);

// "PRIVATE KEY", or with a password "ENCRYPTED PRIVATE KEY". The codes are those of KeyToPkcs8.
[[nodiscard]] int KeyToPkcs8Pem(const pubkey::KeyContainer& key, std::string_view password, ByteString& out);

// The older forms: "RSA PRIVATE KEY" or "DSA PRIVATE KEY", encrypted by its headers when there is a password.
[[nodiscard]] int KeyToTraditionalPem(const pubkey::KeyContainer& key, std::string_view password,
                                      ByteString& out);

}  // namespace tarn::pki
