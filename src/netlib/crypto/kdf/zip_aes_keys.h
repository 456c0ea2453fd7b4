// The keys of a zip member that is encrypted with AES, and the two bytes by which a wrong password shows.
//
//   ZipAesKeys keys;
//   if (int error = keys.DeriveWithNewSalt("password", 16)) return error;     // for AES-256
//   … keys.Salt() and keys.PasswordVerifier() into the archive …
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::crypto {

class ZipAesKeys {
 public:
  static constexpr uint32_t kWithoutVerifier = uint32_t{1} << 30;  // it is then 0

  // Does nothing when all is as in the last derivation.
  [[nodiscard]] int Derive(std::string_view password, ByteView salt, int key_length, uint32_t flags = 0);
  // Draws a salt first, unless the last one is to be kept and has that length. A key is twice as long as its salt.
  [[nodiscard]] int DeriveWithNewSalt(std::string_view password, int salt_length, uint32_t flags = 0);
  void KeepSalt(bool keep) { keeps_salt_ = keep; }

  const ByteString& Key() const { return key_; }
  const ByteString& AuthenticationKey() const { return authentication_key_; }
  const ByteString& Salt() const { return salt_; }
  uint16_t PasswordVerifier() const { return verifier_; }  // little-endian in the archive

 private:
  String key_;
  String authentication_key_;
  uint16_t verifier_ = 0;
  String password_;
  String salt_;
  uint32_t flags_ = 0;
  bool keeps_salt_ = false;
};

}  // namespace tarn::crypto
