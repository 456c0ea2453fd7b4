// The result codes of TLS. Those of ciphers, keys and certificates pass through as they are.
#pragma once

namespace tarn::tls {

struct TlsResult {
  enum : int {
    kInvalidSetting = 202,
    kCertificateRefused = 275,
    kHandshakeFailed = 276,     // also for whatever has no code of its own
    kProtocolViolated = 278,    // or nothing in common
    kNoOwnChain = 279,          // a warning: the own certificate goes out alone
    kVerificationFailed = 286,  // or a fatal alert came
  };
};

}  // namespace tarn::tls
