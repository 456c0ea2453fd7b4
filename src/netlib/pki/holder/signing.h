// Signatures of TLS with a selected certificate's key, and the check of a peer's.
#pragma once

#include "netlib/pki/holder/certificate_owner.h"

namespace tarn::pki {

// The digest's signature in the form that TLS sends; EdDSA signs the bytes themselves. Where the private key stays in a
// store of the platform's, the platform signs. kRsaNoPrivateKey or kEcNoPrivateKey without any.
[[nodiscard]] int SignWithCertificateKey(CertificateOwnerBase& owner, ByteView digest, const char* hash_name,
                                         bool is_pss, ByteString& signature);

// 0 for a signature that fits and 1 for one that doesn't, else why it couldn't be checked.
[[nodiscard]] int VerifyWithCertificateKey(const CertRef& item, ByteView digest, ByteView signature,
                                           const char* hash_name, bool is_pss);

}  // namespace tarn::pki
