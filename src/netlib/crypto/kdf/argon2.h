// Argon2 (RFC 9106): keys from passwords that cost an attacker memory as well as time.
//
//   Argon2Parameters parameters = {.type = Argon2Type::kId, .passes = 3, .memory = 65536, .lanes = 4};
//   parameters.salt = salt;
//   if (int error = Argon2::DeriveKey(parameters, password, 32, key)) return error;
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::crypto {

struct Argon2Type {
  enum : int { kD = 0, kI = 1, kId = 2 };
};

// "Argon2id", whatever the case; -1 for another name.
int Argon2TypeFromName(const char* name);

struct Argon2Parameters {
  int type = Argon2Type::kId;
  uint32_t passes = 1;
  uint32_t memory = 0;  // in KiB, at least 8 for each lane
  uint32_t lanes = 1;
  ByteView salt = {};
  ByteView secret = {};
  ByteView associated_data = {};
};

struct Argon2 {
  // The output becomes `length` bytes. CryptoError::kUnavailable for parameters that the RFC excludes, kRefusedInFips in
  // FIPS mode, Error::kOutOfMemory when the memory that they ask for isn't there.
  [[nodiscard]] static int DeriveKey(const Argon2Parameters& parameters, ByteView password, int length,
                                     ByteString& out);
};

}  // namespace tarn::crypto
