// Private keys in OpenSSH's own format, "openssh-key-v1".
#pragma once

#include <string_view>

#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

// What lies in an "OPENSSH PRIVATE KEY" block. kBadData for a wrong password and a damaged key alike,
// CryptoError::kRefusedInFips. A comment becomes the attribute "Comment" of Ed25519 and Ed448 keys.
[[nodiscard]] int OpenSshKeyRead(ByteView data, std::string_view password, pubkey::KeyContainer& key);

// The whole block as text, encrypted with AES when there is a password. Its lines end with LF: OpenSSH takes no other.
// kNoSuchForm for a key that SSH doesn't know.
[[nodiscard]] int OpenSshPrivateKeyExport(const pubkey::KeyContainer& key, std::string_view password,
                                          std::string_view comment, ByteString& out);

}  // namespace tarn::pki
