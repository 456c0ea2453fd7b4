// Keys as the first SSH2 programs wrote them, in blocks of text with four dashes: public ones (RFC 4716), and private ones
// in a form of their own.
#pragma once

#include <string_view>

#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

struct Ssh2Form {
  std::string_view comment = {};
  int line_length = 72;
};
// "SSH2 PUBLIC KEY". kBadData for a kind of key that SSH doesn't know, kNoSuchForm for a curve.
[[nodiscard]] int Ssh2PublicKeyExport(const pubkey::KeyContainer& key, const Ssh2Form& form, ByteString& out);

// "SSH2 ENCRYPTED PRIVATE KEY", which is encrypted only with a password. kNoPrivateKey, and kBadData for a key that has no
// such form.
[[nodiscard]] int SshComKeyWrite(const pubkey::KeyContainer& key, std::string_view password,
                                 const Ssh2Form& form, ByteString& out);

// What lies in such a block. kBadData, for a wrong password too.
[[nodiscard]] int SshComKeyRead(ByteView data, std::string_view password, pubkey::KeyContainer& key);

}  // namespace tarn::pki
