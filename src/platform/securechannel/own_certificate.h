// The certificate that this side presents, with its key and its issuers.
#pragma once

#include <openssl/ssl.h>

#include <memory>

#include "platform/certstore/certificate_records.h"

namespace tarn::platform {

struct OwnCertificate {
  CertificateRecordPtr own;  // null: none
  std::vector<CertificateRecordPtr> issuers;

  explicit operator bool() const { return own != nullptr; }
};

// Finds the issuers in the context's store; a root only when it is wanted.
OwnCertificate WithIssuers(const CertificateContext& context, bool with_root);

// The user's first certificate with a key that was issued, also over others, by one of these names.
OwnCertificate PickCertificate(const STACK_OF(X509_NAME) * issuers, bool with_root);

// False for a key that is missing, or that libssl's rules refuse.
bool Present(SSL* connection, const OwnCertificate& certificate);

}  // namespace tarn::platform
