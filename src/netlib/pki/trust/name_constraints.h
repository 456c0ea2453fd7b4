// The names that an issuer may give (RFC 5280, 4.2.1.10).
#pragma once

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

// Whether every name of a certificate obeys the contents of an issuer's extension. Its subject counts as a directory
// name, an e-mail address in it as one, and without a DNS name also a common name that looks like a host. False for
// constraints that can't be understood, if the certificate has names of their kind.
bool ObeysNameConstraints(const X509Certificate& certificate, ByteView constraints);
// Whether an issuer with these constraints may speak for a host, a name or an address.
bool MayNameHost(ByteView constraints, std::string_view host);

}  // namespace tarn::pki
