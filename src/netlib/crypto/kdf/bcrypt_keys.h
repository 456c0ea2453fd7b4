// The slow key derivation of OpenSSH's private key files.
//
//   String key, iv;                                                // 32 and 16 bytes
//   if (int error = BcryptPbkdf(password, kdf_name, salt, rounds, key, iv)) return error;
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::crypto {

// Does nothing for another name than "bcrypt" in any case. No rounds count as one. kRefusedInFips in FIPS
// mode.
[[nodiscard]] int BcryptPbkdf(std::string_view password, const char* kdf_name, ByteView salt, uint32_t rounds,
                              ByteString& key, ByteString& iv);

}  // namespace tarn::crypto
