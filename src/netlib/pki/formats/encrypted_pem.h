// PEM blocks that are encrypted by their own headers, "Proc-Type" and "DEK-Info" (RFC 1421, 4.6).
#pragma once

#include "netlib/asn1/pem.h"

namespace tarn::pki {

// Writes such a block, with Triple DES.
[[nodiscard]] int PemEncryptAndEncode(ByteView data, std::string_view label, std::string_view password,
                                      ByteString& out);

// What a block holds, decrypted if its headers say so. The codes are those of PemCipherDecrypt.
[[nodiscard]] int PemDecryptBlock(const PemBlock& block, std::string_view password, ByteString& out);

// The contents of a text's first block with the label, for texts that may also be DER, which is copied, or bare Base64.
// With `is_strict` only a block will do. kNoSuchForm without one; on failure the output stays as it was.
[[nodiscard]] int PemDecryptKey(ByteView text, std::string_view label, std::string_view password,
                                bool is_strict, ByteString& out);

}  // namespace tarn::pki
