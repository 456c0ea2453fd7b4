// The result codes of certificates, keys and their formats. Those of hashes, ciphers and keys (CryptoError,
// PubkeyError) and the platform's pass through as they are.
#pragma once

namespace tarn::pki {

struct PkiError {
  enum : int {
    kNoSuchAttribute = 202,
    kPlatformKeyFailed = 221,
    kUnsupported = 271,  // an algorithm, a wrong password, or a store that can't be opened
    kNotFound = 272,     // no such certificate, or none that could sign
    kCheckFailed = 275,  // of a peer's certificate chain
    kBadData = 280,      // a key file that is damaged or has another password, or a failed revocation check
    kNoCertificate = 282,
    kCannotExport = 288,  // the certificate or key lacks what the format needs
    kNoPrivateKey = 290,
    kUnknownFormat = 292,
    kEncodingFailed = 445,
    kBadElement = 446,  // missing, or of another kind than it should be
    kMalformed = 447,   // not DER, or too few elements
    kWrongPassword = 500,
    kIssuerKeyRefused = 508,  // it can't check signatures
    kNoSuchForm = 1424,       // a PEM block that isn't there, or a form that this kind of key has not
  };
};

}  // namespace tarn::pki
