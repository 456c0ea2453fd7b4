#include "netlib/pki/holder/certificate_properties.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/asn1/object_names.h"
#include "netlib/asn1/pem.h"
#include "netlib/base/text/hex.h"
#include "netlib/crypto/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/jwk.h"
#include "netlib/pki/formats/ssh_public_key.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pki/x509/name_text.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

constexpr char kDatePattern[] = "dd-MMM-yyyy HH:mm:ss";

// What a function says of the item's certificate, or nothing.
template <typename Ask>
auto Of(const CertRef& item, Ask ask) -> decltype(ask(*item.GetCertificate())) {
  const X509Certificate* certificate = item.GetCertificate();
  if (certificate == nullptr) return {};
  return ask(*certificate);
}

const X509Extension* ExtensionAt(const CertRef& item, int index) {
  const X509Certificate* certificate = item.GetCertificate();
  if (certificate == nullptr || index < 0 || index >= ExtensionCount(item)) return nullptr;
  return &certificate->tbs.extensions[static_cast<size_t>(index)];
}

String HexText(ByteView bytes) {
  String text;
  (void)BytesAppendHex(text, bytes.data(), static_cast<int>(bytes.size()));
  return text;
}

}  // namespace

String IssuerText(const CertRef& item) {
  return Of(item, [](const X509Certificate& c) { return c.tbs.issuer_text; });
}

String SerialText(const CertRef& item) {
  String text = Of(item, [](const X509Certificate& c) { return c.tbs.serial_hex; });
  return text.IsEmpty() ? String("00") : text;
}

String VersionText(const CertRef& item) {
  return Of(item, [](const X509Certificate& c) {
    constexpr const char* kVersions[] = {"V1", "V2", "V3"};
    // A certificate without the field is of the first version.
    const bool has_field = Asn1Element(ByteView(c.tbs_der)).Contents().size() > 0 &&
                           Asn1Element(ByteView(c.tbs_der)).Contents()[0] == DerTag::Explicit(0);
    const int version = has_field ? c.tbs.version : 0;
    return version >= 0 && version < 3 ? String(kVersions[version]) : String();
  });
}

String EffectiveDate(const CertRef& item) {
  if (const auto* key = item.Get<KeyWithChain>()) return EffectiveDateText(*key, kDatePattern);
  return Of(item, [](const X509Certificate& c) { return EffectiveDateText(c, kDatePattern); });
}

String ExpirationDate(const CertRef& item) {
  if (const auto* key = item.Get<KeyWithChain>()) return ExpirationDateText(*key, kDatePattern);
  return Of(item, [](const X509Certificate& c) { return ExpirationDateText(c, kDatePattern); });
}

String SubjectAltNames(const CertRef& item, NamePrefixes prefixes) {
  return Of(item, [&](const X509Certificate& c) { return SubjectAltNameText(c, prefixes); });
}

String SubjectKeyIdentifier(const CertRef& item) {
  return Of(item, [](const X509Certificate& c) {
    ByteView id;
    return DerGetElementValue(c.GetExtension(ExtensionOid::kSubjectKeyId), 0, &id) == 0 ? HexText(id)
                                                                                        : String();
  });
}

String ExtendedKeyUsages(const CertRef& item) {
  return Of(item, ExtendedKeyUsageText);
}

String KeyUsageNames(const CertRef& item) {
  String text;
  (void)KeyUsageText(KeyUsageBits(item), text);
  return text;
}

uint32_t KeyUsageBits(const CertRef& item) {
  return Of(item, KeyUsageRead);
}

String CrlDistributionPoints(const CertRef& item) {
  return Of(item, CrlDistributionPointsText);
}

String Thumbprint(const CertRef& item, const char* hash_name) {
  const X509Certificate* certificate = item.GetCertificate();
  return certificate != nullptr ? CertHashByName(*certificate, hash_name) : KeyFingerprint(item, hash_name);
}

String CertificatePem(const CertRef& item) {
  return Of(item, [](const X509Certificate& c) {
    String text;
    (void)PemEncode(c.der, PemLabel::kCertificate, text);
    return text;
  });
}

int ExtensionCount(const CertRef& item) {
  return Of(item, [](const X509Certificate& c) { return static_cast<int>(c.tbs.extensions.size()); });
}

String ExtensionOidAt(const CertRef& item, int index) {
  const X509Extension* extension = ExtensionAt(item, index);
  return extension != nullptr ? extension->oid : String();
}

bool IsExtensionCritical(const CertRef& item, int index) {
  const X509Extension* extension = ExtensionAt(item, index);
  return extension != nullptr && extension->critical;
}

ByteView ExtensionValueAt(const CertRef& item, int index) {
  const X509Extension* extension = ExtensionAt(item, index);
  ByteView value;
  return extension != nullptr && DerGetElementValue(extension->value, 0, &value) == 0 ? value : ByteView();
}

String PrivateKeyPem(const CertRef& item) {
  String text;
  if (const KeyContainer* key = item.GetKey()) (void)KeyToPkcs8(*key, KeyForm::kPem, text);
  return text;
}

String PublicKeyPem(const CertRef& item) {
  String text;
  if (const KeyContainer* key = item.GetKey()) (void)SubjectPublicKeyInfoExport(*key, KeyForm::kPem, text);
  return text;
}

int KeyBits(const CertRef& item) {
  const KeyContainer* key = item.GetKey();
  return key != nullptr ? key->KeyBits() : 0;
}

String KeyFingerprint(const CertRef& item, const char* hash_name) {
  String text;
  if (const KeyContainer* key = item.GetKey()) (void)SshKeyFingerprint(*key, hash_name, text);
  return text;
}

const char* KeyAlgorithmOfItem(const CertRef& item) {
  constexpr const char* kNames[] = {"", "RSA_RSA", "X957_DSA", "IdEcPublicKey", "EdDSA"};
  const KeyContainer* key = item.GetKey();
  return key != nullptr ? kNames[key->kind] : "";
}

String KeyParameterName(const CertRef& item) {
  return Of(item, [](const X509Certificate& c) {
    String oid;
    uint8_t tag = 0;
    const int error = DerGetElementOid(c.tbs.public_key.algorithm.parameters, 0, oid, &tag);
    if (error != 0 || tag != DerTag::kObjectId) return String();
    const int curve = pubkey::EcCurveIdFromOid(oid.Data());
    return String(curve >= 0 ? pubkey::EcCurveName(curve) : OidToName(oid.Data()));
  });
}

String SignatureAlgorithmName(const CertRef& item, const char* hash_name, bool is_pss) {
  const KeyContainer* key = item.GetKey();
  if (key == nullptr) return {};
  const std::string algorithm = key->kind == KeyContainer::kRsa   ? "RSA"
                                : key->kind == KeyContainer::kDsa ? "DSA"
                                                                  : KeyAlgorithmOfItem(item);
  return String(algorithm + "_" + hash_name + (is_pss ? "_PSS" : ""));
}

int EncodedText(const CertRef& item, ByteString& text) {
  text.Clear();
  X509Certificate made;
  const X509Certificate* certificate = item.GetCertificate();
  if (certificate == nullptr) {
    if (item.GetKey() == nullptr) return 0;
    const int error = CreateSelfSignedCertForKey(*item.GetKey(), made);
    if (error == crypto::CryptoError::kRefusedInFips) return error;
    if (error != 0) return PkiError::kNoCertificate;
    certificate = &made;
  }
  return PemEncode(certificate->der, PemLabel::kCertificate, text) == 0 ? 0 : int{PkiError::kNoCertificate};
}

bool IsIssuedBy(const CertRef& item, const CertRef& issuer) {
  const X509Certificate *certificate = item.GetCertificate(), *other = issuer.GetCertificate();
  return certificate != nullptr && other != nullptr &&
         DnEquals(certificate->tbs.issuer_text.View(), other->tbs.subject_text.View()) &&
         CertificateSignatureVerify(*certificate, *other) == 0;
}

}  // namespace tarn::pki
