// A new key with a certificate for it, as one PKCS #12 file.
#pragma once

#include "netlib/pki/formats/pkcs12.h"
#include "netlib/pki/x509/creation.h"

namespace tarn::pki {

// The fields' own subject key is not used. Without an algorithm's name the key is of the issuer's kind, else RSA; the size
// counts for RSA and DSA.
[[nodiscard]] int CreateKeyAndCertificatePfx(CertificateFields fields, const char* algorithm, int key_bits,
                                             std::string_view password, const Pkcs12Ciphers& ciphers,
                                             ByteString& out);

}  // namespace tarn::pki
