/*
 * Parses a certificate from the outside in: the outer sequence is split into signed part,
 * algorithm and signature, then the signed part into its fields. Raw DER is kept beside the
 * readable texts, because signatures, digests and name comparisons need the exact bytes. The other
 * functions work on a certificate that was parsed before: they verify its signature, or look up an
 * extension and turn it into text or a list. Most of the text functions drop errors and return
 * what they have.
 */
#include "netlib/pki/x509/certificate.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/hex.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/keys/key_decoding.h"
#include "netlib/pki/x509/name_reader.h"
#include "netlib/pki/x509/times.h"

namespace tarn::pki {

namespace {

// The tag goes along because X.509 has two forms of time, with a year of two digits or of four,
// and the contents are read accordingly.
int ReadTime(ByteView element, ByteString& text) {
  uint8_t tag = 0;
  ByteView contents;
  if (int error = DerGetElementValue(element, 0, &contents, &tag)) return error;
  return X509TimeRead(contents, tag, text);
}

int ReadValidity(ByteView der, TbsCertificate& tbs) {
  Asn1Element validity(der);
  if (int error = validity.ParseChildren()) return error;
  if (int error = ReadTime(validity.Child(0).Der(), tbs.not_before)) return error;
  return ReadTime(validity.Child(1).Der(), tbs.not_after);
}

// The DER copy is what IsSelfIssued compares; the text is for display.
int ReadName(ByteView der, String& copy, String& text) {
  if (int error = copy.Assign(der)) return error;
  return X509NameToText(der, text);
}

// The bytes 02 02 00 FF give "ff" as the hexadecimal text, while serial_der keeps all four.
int ReadSerial(ByteView der, TbsCertificate& tbs) {
  String number;
  if (int error = DerGetElementUnsigned(der, 0, number)) return error;
  // The digits are appended, so those of an earlier parse into the same object have to go first.
  tbs.serial_hex.Clear();
  if (int error = BytesAppendHex(tbs.serial_hex, number.Data(), number.Length())) return error;
  return tbs.serial_der.Assign(der);
}

// The stored times have no zone letter; the added Z marks them as UTC, so that the conversion to
// local time starts from the right zone.
String LocalDateText(const ByteString& utc, const char* pattern) {
  String text;
  (void)TimeTextConvert(std::string(utc.View()) + 'Z', pattern, TimeTextZone::kLocal, text);
  return text;
}

}  // namespace

int X509CertificateParse(ByteView der, X509Certificate& certificate) {
  DerElementPlace place;
  if (!DerParseTlv(der, &place)) return PkiError::kMalformed;
  // Without the cut, the bytes behind would get into certificate.der and change its digest: of 800
  // bytes of DER and a line end of two, 800 are kept.
  der = der.first(place.end);  // files have line ends and more behind it
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (sequence.ChildCount() < 3) return PkiError::kMalformed;
  if (int error = certificate.der.Assign(der)) return error;
  // Copied with its tag and length, since the signature is made over the whole element.
  if (int error = certificate.tbs_der.Assign(sequence.Child(0).Der())) return error;
  if (int error = TbsCertificateParse(certificate.tbs_der, certificate.tbs)) return error;
  if (int error = AlgorithmIdentifierParse(sequence.Child(1).Der(), certificate.signature_algorithm))
    return error;
  ByteView signature;
  if (int error = DerGetElementBitString(sequence.Child(2).Der(), 0, &signature)) return error;
  return certificate.signature.Assign(signature);
}

// The version is optional and moves all that follows by one: the issuer is child 3 with it and
// child 2 without. Hence the offset `first`, and at least seven children or six.
int TbsCertificateParse(ByteView der, TbsCertificate& tbs) {
  constexpr int kFields = 6;
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  const bool has_version = sequence.Child(0).Tag() == DerTag::Explicit(0);
  if (has_version)
    if (int error = DerGetElement(sequence.Child(0).Contents(), 0, &tbs.version)) return error;
  const int first = has_version ? 1 : 0;
  if (sequence.ChildCount() < first + kFields) return PkiError::kMalformed;
  auto field = [&](int i) { return sequence.Child(first + i).Der(); };

  if (int error = ReadSerial(field(0), tbs)) return error;
  if (int error = AlgorithmIdentifierParse(field(1), tbs.signature)) return error;
  if (int error = ReadName(field(2), tbs.issuer_der, tbs.issuer_text)) return error;
  if (int error = ReadValidity(field(3), tbs)) return error;
  if (int error = ReadName(field(4), tbs.subject_der, tbs.subject_text)) return error;
  if (int error = tbs.public_key_der.Assign(field(5))) return error;
  if (int error = KeyParseByAlgorithmName(field(5), tbs.public_key)) return error;
  const int last = sequence.ChildCount() - 1;
  // Other optional elements, such as the unique identifiers, are skipped. Extensions must come
  // last: with a version, six fields and extensions there are eight children, and index 7 is both
  // the start and the end of this loop. Anything behind the extensions makes the certificate
  // malformed.
  for (int i = first + kFields; i <= last; ++i)
    if (sequence.Child(i).Tag() == DerTag::Explicit(3))
      return i == last ? ExtensionListParse(sequence.Child(i).Contents(), tbs.extensions)
                       : int{PkiError::kMalformed};
  return 0;
}

// Proves the signature and no more. Whether the names fit, the dates hold or the issuer may issue
// at all is for the caller to check.
int CertificateSignatureVerify(const X509Certificate& certificate, const X509Certificate& issuer) {
  const std::string_view key = KeyAlgorithmName(issuer.tbs.public_key.algorithm);
  if (key != "RSA" && key != "DSA" && key != "IdEcPublicKey") return PkiError::kIssuerKeyRefused;
  return SignatureVerify(issuer.PublicKey(), certificate.signature, certificate.tbs_der,
                         certificate.signature_algorithm);
}

// An extension that can't be parsed gives 0 as well, so 0 doesn't tell a damaged one from a
// missing one.
uint32_t KeyUsageRead(const X509Certificate& certificate) {
  uint32_t usage = 0;
  return KeyUsageBitsParse(certificate.GetExtension(ExtensionOid::kKeyUsage), &usage) == 0 ? usage : 0;
}

String SubjectAltNameText(const X509Certificate& certificate, NamePrefixes prefixes) {
  String text;
  const ByteView names = certificate.GetExtension(ExtensionOid::kSubjectAltName);
  if (!names.empty()) (void)GeneralNamesToText(names, prefixes, text);
  return text;
}

String ExtendedKeyUsageText(const X509Certificate& certificate) {
  String text;
  (void)OidListText(certificate.GetExtension(ExtensionOid::kExtendedKeyUsage), text);
  return text;
}

// RFC 5280, 4.2.1.13
int DistributionPointNames(ByteView point, std::vector<GeneralName>& names) {
  Asn1Element fields(point);
  if (int error = fields.ParseChildren()) return error;
  // The names sit two levels deep, a [0] within a [0]. A name given relative to the issuer has
  // another inner tag and is passed over, as are the point's other fields. Without full names the
  // result is still 0, with nothing appended.
  for (const Asn1Element& field : fields.Children()) {
    const Asn1Element full_names(field.Contents());
    if (field.Tag() != DerTag::Explicit(0) || full_names.Tag() != DerTag::Explicit(0)) continue;
    if (int error = GeneralNamesParse(full_names.Der(), names)) return error;
  }
  return 0;
}

String CrlDistributionPointsText(const X509Certificate& certificate) {
  std::vector<GeneralName> names;
  std::string text;
  Asn1Element points(certificate.GetExtension(ExtensionOid::kCrlDistributionPoints));
  // The first damaged point ends the walk, but the names gathered until then are still put into
  // the text.
  if (points.ParseChildren() == 0)
    for (const Asn1Element& point : points.Children())
      if (DistributionPointNames(point.Der(), names) != 0) break;
  for (const GeneralName& name : names) {
    if (!text.empty()) text += ", ";
    text += TextOf(name.value);
  }
  return String(text);
}

// A missing extension is a success with an empty list. After an error the list may end in an entry
// that is only partly filled, so it shouldn't be used then.
int AuthorityInfoAccessRead(const X509Certificate& certificate, std::vector<AccessDescription>& list) {
  list.clear();
  const ByteView value = certificate.GetExtension(ExtensionOid::kAuthorityInfoAccess);
  if (value.empty()) return 0;
  Asn1Element sequence(value);
  if (int error = sequence.ParseChildren()) return error;
  for (const Asn1Element& description : sequence.Children()) {
    AccessDescription& access = list.emplace_back();
    if (int error = DerGetElementOid(description.Contents(), 0, access.method)) return error;
    // Takes the contents without the tag, which would tell the kind of name. The location needn't
    // be a URL, so test it before use.
    if (int error = DerGetElementValue(description.Contents(), 1, access.location)) return error;
  }
  return 0;
}

String CertHashByName(const X509Certificate& certificate, const char* hash_name) {
  String digest, text;
  // The caller's spelling is matched without regard to case, but the hash is asked for by the name
  // in this list. A name that isn't in it leaves the text empty.
  for (const char* known : {"MD5", "SHA1", "SHA256"})
    if (EqualsIgnoreCase(hash_name, known) && crypto::HashBufferByName(certificate.der, known, digest) == 0)
      (void)BytesAppendHex(text, digest.Data(), digest.Length());
  return text;
}

bool CertMatchesThumbprint(const X509Certificate& certificate, std::string_view thumbprint) {
  for (const char* hash_name : {"MD5", "SHA1", "SHA256"}) {
    const String text = CertHashByName(certificate, hash_name);
    // The three digests differ in length, so a thumbprint of 40 digits can only match SHA1. Case
    // doesn't matter, but separators such as colons prevent a match. The test for an empty text
    // keeps a failed hash from matching an empty thumbprint.
    if (!text.IsEmpty() && EqualsIgnoreCase(text.View(), thumbprint)) return true;
  }
  return false;
}

String EffectiveDateText(const X509Certificate& certificate, const char* pattern) {
  return LocalDateText(certificate.tbs.not_before, pattern);
}

String ExpirationDateText(const X509Certificate& certificate, const char* pattern) {
  return LocalDateText(certificate.tbs.not_after, pattern);
}

}  // namespace tarn::pki
