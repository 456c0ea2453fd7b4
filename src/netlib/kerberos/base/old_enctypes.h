// The encryption types des-cbc-md5 (RFC 3961, 6.2) and rc4-hmac (RFC 4757). Outputs are replaced; KerberosError::kWrongKey
// for a ciphertext that was changed or is too short.
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn {

[[nodiscard]] int KrbDesCbcMd5Encrypt(ByteView plaintext, ByteView key, ByteString& out);
[[nodiscard]] int KrbDesCbcMd5Decrypt(ByteView ciphertext, ByteView key,
                                      ByteString& out);  // the padding stays
[[nodiscard]] int KrbDesStringToKey(std::string_view password, std::string_view salt, ByteString& key);
[[nodiscard]] int KrbCrc32(ByteView data, ByteString& out);

[[nodiscard]] int KrbRc4HmacEncrypt(ByteView plaintext, ByteView key, int usage, ByteString& out);
[[nodiscard]] int KrbRc4HmacDecrypt(ByteView ciphertext, ByteView key, int usage, ByteString& out);
[[nodiscard]] int KrbRc4StringToKey(std::string_view password, ByteString& key);

}  // namespace tarn
