// Whether a certificate is for a host.
#pragma once

#include <string_view>

#include "netlib/pki/trust/path_rules.h"

namespace tarn::pki {

// A "*" that is the whole first label of a DNS name stands for any one label, if at least two follow (RFC 9525, 6.3); an
// address has to be the same. The common name counts only where there is no DNS name (RFC 6125, 6.4.4). Never for an empty
// host, or by a name with a zero in it.
bool CertMatchHostName(const X509Certificate& certificate, std::string_view host);

// The same of the first certificate in a checked path, whose issuers must be allowed to speak for that host: a pattern
// that obeys their constraints may match hosts that don't.
bool PathMatchesHostName(CertificatePath path, std::string_view host);
bool IssuersMayNameHost(CertificatePath path, std::string_view host);  // the second half of it

}  // namespace tarn::pki
