// What users and events are told about a certificate and its key. Without a certificate, or without what is asked for,
// texts are empty and numbers 0.
#pragma once

#include "netlib/pki/formats/cert_ref.h"

namespace tarn::pki {

String IssuerText(const CertRef& item);
String SerialText(const CertRef& item);     // in small hexadecimal letters; "00" without one
String VersionText(const CertRef& item);    // "V1" to "V3"
String EffectiveDate(const CertRef& item);  // "29-Feb-2024 23:59:59", local time
String ExpirationDate(const CertRef& item);
String SubjectAltNames(const CertRef& item, NamePrefixes prefixes);
String SubjectKeyIdentifier(const CertRef& item);  // in small hexadecimal letters
String ExtendedKeyUsages(const CertRef& item);     // identifiers with ", " between them
String KeyUsageNames(const CertRef& item);
uint32_t KeyUsageBits(const CertRef& item);
String CrlDistributionPoints(const CertRef& item);
// By "MD5", "SHA1" or "SHA256"; of a bare key its KeyFingerprint.
String Thumbprint(const CertRef& item, const char* hash_name);
String CertificatePem(const CertRef& item);

// By index, from 0 on.
int ExtensionCount(const CertRef& item);
String ExtensionOidAt(const CertRef& item, int index);
bool IsExtensionCritical(const CertRef& item, int index);
ByteView ExtensionValueAt(const CertRef& item, int index);  // inside the certificate

String PrivateKeyPem(const CertRef& item);
String PublicKeyPem(const CertRef& item);
int KeyBits(const CertRef& item);
String KeyFingerprint(const CertRef& item, const char* hash_name);  // as SSH knows the key: "9f:0a:…"
const char* KeyAlgorithmOfItem(const CertRef& item);  // "RSA_RSA", "X957_DSA", "IdEcPublicKey", "EdDSA"
String KeyParameterName(const CertRef& item);         // of an elliptic curve its name
// "RSA_SHA256_PSS"
String SignatureAlgorithmName(const CertRef& item, const char* hash_name, bool is_pss);

// The certificate as PEM; for a bare key one is made. kNoCertificate when that fails, kRefusedInFips when FIPS
// mode excludes the signature.
[[nodiscard]] int EncodedText(const CertRef& item, ByteString& text);

// Whether the second one's certificate names itself as the issuer of the first one's, and signed it.
bool IsIssuedBy(const CertRef& item, const CertRef& issuer);

}  // namespace tarn::pki
