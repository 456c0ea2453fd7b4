// The result codes of TLS. Those of ciphers, keys and certificates pass through as they are.
#pragma once

namespace tarn::tls {

struct TlsResult {
  enum : int {
    kInvalidSetting = 202,
    kNoSecurityLibrary = 270,  // the platform's
    kNoCredentials = 273,      // from its secure channel
    kCertificateRefused = 275,
    kHandshakeFailed = 276,     // also for whatever has no code of its own
    kProtocolViolated = 278,    // or nothing in common
    kNoOwnChain = 279,          // a warning: the own certificate goes out alone
    kCertificateInvalid = 280,  // a warning: the peer's; the application may accept it all the same
    kNoServerCertificate = 281,
    kNoClientCertificate = 282,
    kEncryptionFailed = 283,
    kDecryptionFailed = 284,
    kVerificationFailed = 286,  // or a fatal alert came
  };
};

}  // namespace tarn::tls
