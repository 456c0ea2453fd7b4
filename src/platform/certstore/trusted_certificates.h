// The certificates that the machine trusts: /etc/ssl/certs on its drive C:. They are read once, and again when the
// folder changes.
#pragma once

#include <openssl/x509_vfy.h>

#include "platform/crypto/libcrypto.h"

namespace tarn::platform {

std::shared_ptr<X509_STORE> TrustedCertificates();

}  // namespace tarn::platform
