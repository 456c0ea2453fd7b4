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
  String password;                // each byte is widened on its own
  bool is_wide_password = false;  // it is big-endian UTF-16 already, with its terminator
  String salt;
  int block_length = 64;  // of the hash, in bytes

  [[nodiscard]] int DeriveKey(int iterations, int length, ByteString& out) const;
  [[nodiscard]] int DeriveIv(int iterations, int length, ByteString& out) const;
  [[nodiscard]] int DeriveMacKey(int iterations, int length, ByteString& out) const;
};

// The MAC of a PKCS #12 file's contents, an HMAC with the same hash.
[[nodiscard]] int Pkcs12ComputeMac(const PbeParams& params, int iterations, ByteView data, ByteString& out);

}  // namespace tarn::crypto
