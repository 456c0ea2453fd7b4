// Keys and certificates as XML signatures have them (RFC 3275, 4.4): RSAKeyValue, DSAKeyValue and X509Data.
#pragma once

#include <vector>

#include "netlib/pki/x509/certificate.h"
#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

// One element without line breaks. kNoSuchForm for other keys than RSA and DSA.
[[nodiscard]] int XmlKeyWrite(const pubkey::KeyContainer& key, bool with_private_key, ByteString& out);
[[nodiscard]] int XmlCertificateWrite(const X509Certificate& certificate, ByteString& out);

// Appends all that a document holds, wherever it stands. kBadData without any; a fault in one ends the search.
[[nodiscard]] int XmlKeyParse(ByteView text, std::vector<X509Certificate>& certificates,
                              std::vector<pubkey::KeyContainer>& keys);

}  // namespace tarn::pki
