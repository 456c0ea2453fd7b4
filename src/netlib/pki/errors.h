// The result codes of certificates, keys and their formats. Those of hashes, ciphers and keys (CryptoError,
// PubkeyError) and the platform's pass through as they are.
#pragma once

#include "netlib/asn1/errors.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pki {

struct PkiError : Asn1Error {
  enum : int {
    kNothingSelected = 144,
    kNoSuchAttribute = 202,
    kPlatformKeyFailed = 221,
    kUnsupported = 271,  // an algorithm, a wrong password, or a store that can't be opened
    kNotFound = 272,     // no such certificate, or none that could sign
    kCheckFailed = 275,  // of a peer's certificate chain
    kBadData = 280,      // a key file that is damaged or has another password, or a failed revocation check
    kNoCertificate = 282,
    kCannotExport = 288,  // the certificate or key lacks what the format needs
    kNoPrivateKey = pubkey::PubkeyError::kNoPrivatePart,
    kUnknownFormat = 292,
    kWrongPassword = 500,
    kIssuerKeyRefused = 508,  // it can't check signatures
    // A form that this kind of key hasn't, or a PEM block that isn't there.
    kNoSuchForm = pubkey::PubkeyError::kKeyKindRefused,
  };
};

}  // namespace tarn::pki
