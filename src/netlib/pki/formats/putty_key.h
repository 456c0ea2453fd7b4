// PuTTY's private key files: versions 2 and 3 are read, version 2 is written.
#pragma once

#include <string_view>

#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

// kBadData, with a message when the password is wrong; CryptoError::kRefusedInFips with one. No password may be needed.
[[nodiscard]] int PuttyKeyFileRead(std::string_view text, std::string_view password,
                                   pubkey::KeyContainer& key, ByteString& message);

// The comment is the key's attribute "Comment", else one with the date. kNoSuchForm for a key that SSH doesn't know.
[[nodiscard]] int PuttyKeyFileWrite(const pubkey::KeyContainer& key, std::string_view password,
                                    ByteString& out);

}  // namespace tarn::pki
