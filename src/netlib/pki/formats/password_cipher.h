// Ciphers with keys from passwords, as key files choose them by name: "DES-EDE3-CBC" and "3des-cbc", "DES-EDE3-CFB",
// "AES-128-CBC" and "AES-256-CBC"; in files of old, to decrypt only, "DES-CBC" and "RC2-CBC".
//
// CryptoError::kUnknownAlgorithm for another cipher, kUnknownDerivation for another hash, kRefusedInFips, and the
// cipher's own codes: kBadPadding and kNotWholeBlocks mostly mean a wrong password.
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn::pki {

struct PasswordCipher {
  std::string_view cipher = "DES-EDE3-CBC";
  ByteView salt;
  // Without one it is the salt, or for the ciphers of old a part of what the password gives.
  ByteView iv = {};
  // "HMAC-SHA1" and the like mean PBKDF2. Without a name it is MD5, and of the salt 8 bytes count.
  const char* hash_name = nullptr;
  int iterations = 1;
  bool is_ssh2 = false;  // zeros as initialisation vector, and the password is hashed first
};

[[nodiscard]] int PemCipherEncrypt(ByteView data, std::string_view password, const PasswordCipher& cipher,
                                   ByteString& out);
[[nodiscard]] int PemCipherDecrypt(ByteView data, std::string_view password, const PasswordCipher& cipher,
                                   ByteString& out);

}  // namespace tarn::pki
