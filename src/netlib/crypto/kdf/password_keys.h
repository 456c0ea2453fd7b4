// Keys from passwords: PBKDF2 (RFC 8018), and the chain of hashes that older PEM files use.
//
//   String key;
//   if (int error = PasswordDeriveKeyByName("hmacsha256", password, salt, 10000, 32, key)) return error;
//
// On failure the output stays as it was.
#pragma once

#include <span>

#include "netlib/base/text/string.h"

namespace tarn::crypto {

// PBKDF2 with an HMAC's number of AlgorithmId. With UseFIPSCompliantAPI it runs on the platform and wants a salt of 16
// bytes (kRefusedInFips). kUnavailable for another number and below one iteration, whose key would not depend on the
// password; Error::kOutOfMemory for more than 29 digests.
[[nodiscard]] int Pbkdf2ByHmacId(int hmac_id, ByteView password, ByteView salt, int iterations,
                                 std::span<uint8_t> out);
// With a name such as "hmacsha256"; the output becomes `length` bytes.
[[nodiscard]] int Pbkdf2ByHmacName(const char* hmac_name, ByteView password, ByteView salt, int iterations,
                                   int length, ByteString& out);

enum class ChainOrder {
  kLastFirst,      // each digest is that of the last one, the password and the salt
  kPasswordFirst,  // the password, the last digest and the salt
};

// PBKDF2 when the name holds "hmac", else the chain of "MD5", "SHA1" or "MD2" digests. kUnknownDerivation for other
// names, kRefusedInFips for the chain.
[[nodiscard]] int PasswordDeriveKeyByName(const char* name, ByteView password, ByteView salt, int iterations,
                                          int length, ByteString& out,
                                          ChainOrder order = ChainOrder::kLastFirst);

}  // namespace tarn::crypto
