// What the Bcrypt and Ncrypt functions return: 0, or one of these. They pass through the library as they are.
#pragma once

namespace tarn::platform {

struct CryptoStatus {
  enum : int {
    kSuccess = 0,
    kFailed = static_cast<int>(0xC0000001),
    kInvalidHandle = static_cast<int>(0xC0000008),
    kInvalidParameter = static_cast<int>(0xC000000D),
    kNotSupported = static_cast<int>(0xC00000BB),
    kInvalidLength = static_cast<int>(0xC0000206),
    kUnknownAlgorithm = static_cast<int>(0xC0000225),
    kBadSignature = static_cast<int>(0xC000A000),
    kTagMismatch = static_cast<int>(0xC000A002),
    kNCryptBadSignature = static_cast<int>(0x80090006),
  };
};

}  // namespace tarn::platform
