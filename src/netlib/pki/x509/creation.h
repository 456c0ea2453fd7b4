// Making certificates and requests for them.
//
//   X509Certificate certificate;
//   if (int error = CertificateCreate({.subject_key = &key, .subject = "CN=host", .serial = "1", .end_day = 365},
//                                     certificate)) return error;
#pragma once

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

struct CertificateFields {
  const KeyContainer* subject_key;
  std::string_view subject;
  std::string_view serial;  // hexadecimal
  uint32_t start_day = 0;   // days from now, both
  uint32_t end_day = 0;
  std::string_view issuer = {};  // none: the certificate is signed with its own key
  const KeyContainer* issuer_key = nullptr;
  std::span<const X509Extension> extensions = {};
  const char* hash_name = "SHA256";  // of RSA signatures; other keys bring their own
};

// kNotFound without a key to sign with, else the codes of names, keys and signatures.
[[nodiscard]] int CertificateCreate(const CertificateFields& fields, X509Certificate& certificate);

// A certificate for a key that came without one: self-signed, or where only the public part is there signed by a key
// that nobody keeps.
[[nodiscard]] int CreateSelfSignedCertForKey(const KeyContainer& key, X509Certificate& certificate);

struct RequestAttribute {
  std::string_view oid;
  ByteView value;  // DER
};
// PKCS #10 (RFC 2986) as DER.
[[nodiscard]] int CertificateRequestCreate(const KeyContainer& key, std::string_view subject,
                                           const char* hash_name,
                                           std::span<const RequestAttribute> attributes, ByteString& request);

}  // namespace tarn::pki
