// The certificates that the machine trusts: /etc/ssl/certs on its drive C:. They are read once, and again when the
// folder changes.
#pragma once

#include <openssl/x509_vfy.h>

#include "platform/crypto/libcrypto.h"

namespace tarn::platform {

// Searches among them look for issuers with the given function, always the same.
std::shared_ptr<X509_STORE> TrustedCertificates(X509_STORE_CTX_get_issuer_fn find_issuer);

}  // namespace tarn::platform
