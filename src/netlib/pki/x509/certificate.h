// An X.509 certificate (RFC 5280, 4.1): its DER, the fields in it, and their texts.
//
//   X509Certificate certificate;
//   if (int error = X509CertificateParse(der, certificate)) return error;
//   if (int error = CertificateSignatureVerify(certificate, issuer)) return error;
//
// Texts are for people and settings. What a peer is trusted for is decided on the DER fields.
#pragma once

#include "netlib/pki/keys/public_key_info.h"
#include "netlib/pki/x509/extensions.h"
#include "netlib/pki/x509/general_names.h"

namespace tarn::pki {

struct TbsCertificate {
  int32_t version = 1;  // as encoded: 2 is version 3; 1 also without the field
  String serial_der;    // the whole element
  String serial_hex;    // in small letters, without the zero that makes it positive
  AlgorithmIdentifier signature;
  String issuer_text, issuer_der;
  String not_before, not_after;  // "20240229235959", UTC
  String subject_text, subject_der;
  String public_key_der;
  PublicKeyInfo public_key;
  ExtensionList extensions;
};

struct X509Certificate {
  String der;
  String tbs_der;  // what is signed
  TbsCertificate tbs;
  AlgorithmIdentifier signature_algorithm;
  String signature;

  // The contents of an extension; empty without it.
  ByteView GetExtension(std::string_view oid) const { return ExtensionListFindValue(tbs.extensions, oid); }
  const KeyContainer& PublicKey() const { return tbs.public_key.key; }
  bool IsSelfIssued() const { return tbs.subject_der == tbs.issuer_der; }
};

// The codes of the DER readers, of names and of keys. After a failure some fields may be filled.
[[nodiscard]] int X509CertificateParse(ByteView der, X509Certificate& certificate);
[[nodiscard]] int TbsCertificateParse(ByteView der, TbsCertificate& tbs);

// 0 when the issuer's key made the signature, kIssuerKeyRefused for a key that isn't of RSA, DSA or an elliptic curve,
// else why not.
[[nodiscard]] int CertificateSignatureVerify(const X509Certificate& certificate,
                                             const X509Certificate& issuer);

uint32_t KeyUsageRead(const X509Certificate& certificate);  // 0 without the extension

// Texts of extensions, empty without them. A damaged one gives what stands before the damage.
String SubjectAltNameText(const X509Certificate& certificate, NamePrefixes prefixes);
String ExtendedKeyUsageText(const X509Certificate& certificate);
String CrlDistributionPointsText(const X509Certificate& certificate);
// Appends the full names of a distribution point; those of a revocation list have the same form.
[[nodiscard]] int DistributionPointNames(ByteView point, std::vector<GeneralName>& names);

// Where to ask about the certificate: identifiers of methods, and addresses.
struct AccessDescription {
  String method, location;
};
[[nodiscard]] int AuthorityInfoAccessRead(const X509Certificate& certificate,
                                          std::vector<AccessDescription>& list);

// The digest of the DER as small hexadecimal letters, by "MD5", "SHA1" or "SHA256"; empty for another hash.
String CertHashByName(const X509Certificate& certificate, const char* hash_name);
// Whether a digest of 32, 40 or 64 hexadecimal digits is the certificate's.
bool CertMatchesThumbprint(const X509Certificate& certificate, std::string_view thumbprint);

// The bounds of the validity in local time, by a pattern.
String EffectiveDateText(const X509Certificate& certificate, const char* pattern);
String ExpirationDateText(const X509Certificate& certificate, const char* pattern);

}  // namespace tarn::pki
