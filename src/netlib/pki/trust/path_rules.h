// What a path of certificates has to obey beside its signatures (RFC 5280, 6.1): who may issue, under which names, and
// nothing critical that isn't understood. The own certificate comes first, the trusted one last.
#pragma once

#include <span>

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

using CertificatePath = std::span<const X509Certificate* const>;

// The trusted certificate needs no extensions, but what it forbids holds. A path of it alone obeys always.
bool ObeysPathRules(CertificatePath path);

// Whether a certificate says that it issues others.
bool IsIssuer(const X509Certificate& certificate);

// Whether all certificates are within their dates at a time in fourteen digits.
bool IsWithinDates(CertificatePath path, std::string_view time);

// Whether every certificate below the trusted one, where it names purposes, allows this one: ExtendedKeyUsage.
struct ExtendedKeyUsage {
  static constexpr char kServer[] = "1.3.6.1.5.5.7.3.1";
  static constexpr char kClient[] = "1.3.6.1.5.5.7.3.2";
  static constexpr char kOcspSigning[] = "1.3.6.1.5.5.7.3.9";
  static constexpr char kAny[] = "2.5.29.37.0";
};
bool AllowsPurpose(CertificatePath path, std::string_view purpose);
// Whether a certificate below the trusted one is signed by a digest for which anybody can find another certificate.
bool HasForgeableSignature(CertificatePath path);
// Whether a certificate names exactly this purpose.
bool NamesPurpose(const X509Certificate& certificate, std::string_view purpose);

}  // namespace tarn::pki
