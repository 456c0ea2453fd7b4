#include "netlib/pki/trust/crl.h"

#include <algorithm>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/trust/path_rules.h"
#include "netlib/pki/x509/name_reader.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pki {

namespace {

bool IsTime(const Asn1Element& element) {
  return element.Tag() == DerTag::kUtcTime || element.Tag() == DerTag::kGeneralizedTime;
}

int ReadTbs(ByteView der, CrlRecord& crl) {
  Asn1Element fields(der);
  if (int error = fields.ParseChildren()) return error;
  int next = 0;
  if (fields.Child(0).Tag() == DerTag::kInteger)
    if (int error = DerGetElement(fields.Child(next++).Der(), 0, &crl.version)) return error;
  ++next;  // the signature's algorithm, which stands outside again
  crl.issuer = fields.Child(next++).Der();
  if (int error = X509NameToText(crl.issuer, crl.issuer_text)) return error;
  const Asn1Element this_update = fields.Child(next++);
  if (int error = X509TimeRead(this_update.Contents(), this_update.Tag(), crl.this_update)) return error;
  if (IsTime(fields.Child(next))) {
    const Asn1Element next_update = fields.Child(next++);
    if (int error = X509TimeRead(next_update.Contents(), next_update.Tag(), crl.next_update)) return error;
  }
  if (fields.Child(next).Tag() == DerTag::kSequence) crl.revoked = fields.Child(next++).Contents();
  if (fields.Child(next).Tag() == DerTag::Explicit(0)) crl.extensions = fields.Child(next).Contents();
  return 0;
}

bool NamesPointOf(ByteView issuing_point, const X509Certificate& certificate) {
  std::vector<GeneralName> listed, own;
  Asn1Element points(certificate.GetExtension(ExtensionOid::kCrlDistributionPoints));
  if (DistributionPointNames(issuing_point, listed) != 0 || points.ParseChildren() != 0) return false;
  for (const Asn1Element& point : points.Children())
    if (DistributionPointNames(point.Der(), own) != 0) return false;
  return std::ranges::any_of(listed, [&](const GeneralName& name) {
    return std::ranges::any_of(own, [&](const GeneralName& other) {
      return name.kind == other.kind && std::ranges::equal(name.value, other.value);
    });
  });
}

// RFC 5280, 5.2.5
bool IsPointFor(ByteView issuing_point, const X509Certificate& certificate) {
  constexpr uint8_t kName = DerTag::Explicit(0), kOnlyOthers = DerTag::Implicit(1),
                    kOnlyIssuers = DerTag::Implicit(2), kSomeReasons = DerTag::Implicit(3),
                    kAlsoFromOthers = DerTag::Implicit(4);
  Asn1Element fields(issuing_point);
  if (fields.ParseChildren() != 0) return false;
  return std::ranges::all_of(fields.Children(), [&](const Asn1Element& field) {
    if (field.Tag() == kName) return NamesPointOf(issuing_point, certificate);
    if (field.Tag() == kSomeReasons) return false;
    const bool is_set = !field.Contents().empty() && field.Contents()[0] != 0;
    if (!is_set || field.Tag() == kAlsoFromOthers) return true;
    return (field.Tag() == kOnlyOthers && !IsIssuer(certificate)) ||
           (field.Tag() == kOnlyIssuers && IsIssuer(certificate));
  });
}

}  // namespace

int CrlParse(ByteView der, CrlRecord& crl) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (sequence.ChildCount() < 3) return PkiError::kMalformed;
  crl.tbs = sequence.Child(0).Der();
  if (int error = ReadTbs(crl.tbs, crl)) return error;
  if (int error = AlgorithmIdentifierParse(sequence.Child(1).Der(), crl.signature_algorithm)) return error;
  return DerGetElementBitString(sequence.Child(2).Der(), 0, &crl.signature);
}

int FindRevocation(const CrlRecord& crl, ByteView serial, bool* is_revoked, ByteString& date) {
  *is_revoked = false;
  for (ByteView rest = crl.revoked; !rest.empty();) {
    const size_t length = DerTlvLength(rest);
    ByteView entry, number, time;
    if (length == 0) return PkiError::kMalformed;
    if (int error = DerGetElementValue(rest.first(length), 0, &entry)) return error;
    if (int error = DerGetElementValue(entry, 0, &number)) return error;
    rest = rest.subspan(length);
    if (!pubkey::SameNumber(number, serial)) continue;
    uint8_t tag = 0;
    *is_revoked = true;
    if (int error = DerGetElementValue(entry, 1, &time, &tag)) return error;
    return X509TimeRead(time, tag, date);
  }
  return 0;
}

bool CoversCertificate(const CrlRecord& crl, const X509Certificate& certificate) {
  ExtensionList extensions;
  if (!crl.extensions.empty() && ExtensionListParse(crl.extensions, extensions) != 0) return false;
  return std::ranges::all_of(extensions, [&](const X509Extension& extension) {
    ByteView point;
    return !extension.critical ||
           (extension.oid == ExtensionOid::kIssuingDistributionPoint &&
            DerGetElementValue(extension.value, 0, &point) == 0 && IsPointFor(point, certificate));
  });
}

}  // namespace tarn::pki
