/*
 * Judges a path of certificates by the rules that go beyond signatures: extensions, the right to
 * issue, name constraints, dates, purposes and weak digests. ObeysPathRules walks once from the
 * own certificate up to the trusted one and turns to the name constraints only when every
 * certificate has passed. The order matters, since the later steps take an empty extension as
 * absent, and only HasSoundExtensions tells an unreadable one apart. No state is kept between
 * calls.
 */
#include "netlib/pki/trust/path_rules.h"

#include <algorithm>
#include <set>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/pki/trust/name_constraints.h"

namespace tarn::pki {

namespace {

struct KnownExtension {
  std::string_view oid;
  uint8_t tag;  // of its contents
};
// Policies are accepted as they are.
constexpr KnownExtension kUnderstood[] = {
    {ExtensionOid::kBasicConstraints, DerTag::kSequence},
    {ExtensionOid::kKeyUsage, DerTag::kBitString},
    {ExtensionOid::kExtendedKeyUsage, DerTag::kSequence},
    {ExtensionOid::kNameConstraints, DerTag::kSequence},
    {ExtensionOid::kSubjectAltName, DerTag::kSequence},
    {ExtensionOid::kCrlDistributionPoints, DerTag::kSequence},
    {ExtensionOid::kCertificatePolicies, DerTag::kSequence},
    {ExtensionOid::kPolicyMappings, DerTag::kSequence},
    {ExtensionOid::kPolicyConstraints, DerTag::kSequence},
    {ExtensionOid::kInhibitAnyPolicy, DerTag::kInteger},
};

// One without contents would count as one that isn't there, and forbid nothing.
bool IsReadable(const X509Extension& extension) {
  // An unknown extension passes unless it is critical. A known one needs contents with the
  // expected tag even where it isn't critical, because the rules below act on it.
  const auto known = std::ranges::find(kUnderstood, extension.oid.View(), &KnownExtension::oid);
  if (known == std::end(kUnderstood)) return !extension.critical;
  ByteView contents;
  return DerGetElementValue(extension.value, 0, &contents) == 0 && !contents.empty() &&
         contents[0] == known->tag;
}

// Understood where they are critical, and each there once.
bool HasSoundExtensions(const X509Certificate& certificate) {
  // The views point into the certificate, which outlives the set. A second extension with the same
  // identifier makes insert report false, and the certificate is refused.
  std::set<std::string_view> seen;
  return std::ranges::all_of(certificate.tbs.extensions, [&](const X509Extension& extension) {
    return IsReadable(extension) && seen.insert(extension.oid.View()).second;
  });
}

// Stands for no limit, as no count of issuers can be greater.
constexpr int32_t kAnyLength = INT32_MAX;

// RFC 5280, 4.2.1.9
bool ReadBasicConstraints(ByteView value, bool* is_issuer, int32_t* path_length) {
  Asn1Element fields(value);
  if (fields.ParseChildren() != 0) return false;
  const ByteView flag = fields.Child(0).Contents();
  // DER leaves out a flag that is false, so the first field may already be the length. With TRUE
  // and 0 as fields, next is 1 and the length is 0; with no fields at all, the certificate is no
  // issuer.
  const bool has_flag = fields.Child(0).Tag() == DerTag::kBoolean;
  *is_issuer = has_flag && !flag.empty() && flag[0] != 0;
  const int next = has_flag ? 1 : 0;
  const ByteView length = fields.Child(next).Der();
  if (fields.ChildCount() > next + 1) return false;
  // Without a length, path_length keeps what the caller put there, so it has to be set beforehand.
  // A negative length makes the whole extension invalid.
  return length.empty() || (DerGetElementInt32(length, 0, path_length) == 0 && *path_length >= 0);
}

bool MayIssue(const X509Certificate& issuer, int32_t issuers_below, bool is_trusted) {
  const ByteView constraints = issuer.GetExtension(ExtensionOid::kBasicConstraints);
  bool is_issuer = false;
  int32_t path_length = kAnyLength;
  // Only the trusted certificate may lack basic constraints. If it has them, they bind it like any
  // other issuer.
  if (constraints.empty()) {
    if (!is_trusted) return false;
  } else if (!ReadBasicConstraints(constraints, &is_issuer, &path_length) || !is_issuer ||
             issuers_below > path_length) {
    return false;
  }
  // A certificate without key usage is not restricted; one that has it must include certificate
  // signing. This holds for the trusted one as well.
  const bool has_usage = !issuer.GetExtension(ExtensionOid::kKeyUsage).empty();
  return !has_usage || (KeyUsageRead(issuer) & KeyUsage::kCertificateSigning) != 0;
}

bool ObeysConstraintsAbove(CertificatePath path) {
  // Starts at 1, since the own certificate has nothing below it that it could constrain.
  for (size_t i = 1; i < path.size(); ++i) {
    const ByteView constraints = path[i]->GetExtension(ExtensionOid::kNameConstraints);
    if (constraints.empty()) continue;
    // Each set of constraints applies to all certificates below it, not just to the next.
    // Self-issued ones in between are exempt, but the own certificate at 0 is always tested.
    for (size_t below = 0; below < i; ++below)
      if ((below == 0 || !path[below]->IsSelfIssued()) && !ObeysNameConstraints(*path[below], constraints))
        return false;
  }
  return true;
}

}  // namespace

bool ObeysPathRules(CertificatePath path) {
  if (path.size() < 2) return true;
  int32_t issuers_below = 0;  // without those that were issued by themselves
  for (size_t i = 0; i < path.size(); ++i) {
    const X509Certificate& certificate = *path[i];
    if (!HasSoundExtensions(certificate)) return false;
    if (i == 0) continue;
    // The count covers the issuers between this certificate and the own one. In a path of own, A
    // and root, A is tested with 0 and the root with 1, so a root with a path length of 0 is
    // refused unless A is self-issued. Counting comes after the test because a certificate doesn't
    // count against its own limit.
    if (!MayIssue(certificate, issuers_below, i + 1 == path.size())) return false;
    if (!certificate.IsSelfIssued()) ++issuers_below;
  }
  return ObeysConstraintsAbove(path);  // last: only true issuers may keep somebody busy with long lists
}

bool IsIssuer(const X509Certificate& certificate) {
  bool is_issuer = false;
  // Needed for the call only; the limit plays no part in the answer.
  int32_t path_length = 0;
  const ByteView constraints = certificate.GetExtension(ExtensionOid::kBasicConstraints);
  return !constraints.empty() && ReadBasicConstraints(constraints, &is_issuer, &path_length) && is_issuer;
}

bool IsWithinDates(CertificatePath path, std::string_view time) {
  // Texts are compared, which gives the order in time only while both have the same fourteen
  // digits, from year down to second. Both ends belong to the period.
  return std::ranges::all_of(path, [&](const X509Certificate* certificate) {
    return certificate->tbs.not_before.View() <= time && time <= certificate->tbs.not_after.View();
  });
}

bool AllowsPurpose(CertificatePath path, std::string_view purpose) {
  // The trusted certificate is left out, except when it is the only one: a path of three tests 0
  // and 1, a path of one tests 0. The path must not be empty, as the first entry is read in any
  // case.
  for (size_t i = 0; i + 1 < path.size() || i == 0; ++i) {
    const bool is_for_all = path[i]->GetExtension(ExtensionOid::kExtendedKeyUsage).empty();
    if (!is_for_all && !NamesPurpose(*path[i], purpose) && !NamesPurpose(*path[i], ExtendedKeyUsage::kAny))
      return false;
  }
  return true;
}

bool HasForgeableSignature(CertificatePath path) {
  constexpr std::string_view kMd2 = "1.2.840.113549.1.1.2", kMd4 = "1.2.840.113549.1.1.3",
                             kMd5 = "1.2.840.113549.1.1.4";  // all with RSA
  constexpr char kMd5Alone[] = "1.2.840.113549.2.5";         // and inside of PSS
  // The last certificate is trusted for itself and not for its signature, so its digest doesn't
  // matter. A path of one is never forgeable here.
  for (size_t i = 0; i + 1 < path.size(); ++i) {
    const pubkey::AlgorithmIdentifier& signature = path[i]->signature_algorithm;
    const pubkey::PssParameters* pss = signature.pss_params.get();
    const std::string_view algorithm = signature.algorithm.View();
    if (algorithm == kMd2 || algorithm == kMd4 || algorithm == kMd5) return true;
    if (pss != nullptr && pss->hash_algorithm.algorithm == kMd5Alone) return true;
  }
  return false;
}

bool NamesPurpose(const X509Certificate& certificate, std::string_view purpose) {
  Asn1Element purposes(certificate.GetExtension(ExtensionOid::kExtendedKeyUsage));
  // An extension that is absent or can't be parsed names no purpose. The wildcard kAny isn't taken
  // as a match either; AllowsPurpose asks for it separately.
  return purposes.ParseChildren() == 0 &&
         std::ranges::any_of(purposes.Children(), [&](const Asn1Element& element) {
           String oid;
           return DerGetElementOid(element.Der(), 0, oid) == 0 && oid == purpose;
         });
}

}  // namespace tarn::pki
