// Keys from passwords as PKCS #12 makes them (RFC 7292, B.2).
//
//   PbeParams params;
//   … hash_name, password and salt …
//   if (int error = params.DeriveKey(2048, 24, key)) return error;
//   if (int error = params.DeriveIv(2048, 8, iv)) return error;
//
// With UseFIPSCompliantAPI all return CryptoError::kRefusedInFips, else the codes of the hash's selection.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::crypto {

struct PbeParams {
  String hash_name{"MD5"};
  String password;  // narrow; each byte is widened on its own
  String salt;
  int block_length = 64;  // of the hash, in bytes

  [[nodiscard]] int DeriveKey(int iterations, int length, ByteString& out) const;
  [[nodiscard]] int DeriveIv(int iterations, int length, ByteString& out) const;
  [[nodiscard]] int DeriveMacKey(int iterations, int length, ByteString& out) const;
};

// The MAC of a PKCS #12 file's contents: HMAC-SHA-1 with a key of one iteration.
[[nodiscard]] int Pkcs12ComputeMac(ByteView data, ByteView salt, const char* password, ByteString& out);

}  // namespace tarn::crypto
