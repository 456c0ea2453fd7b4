// Extensions of certificates, requests for them and revocation answers (RFC 5280, 4.2), and the texts of key usages.
#pragma once

#include <span>
#include <vector>

#include "netlib/asn1/der_writer.h"

namespace tarn::pki {

struct X509Extension {
  String oid;
  bool critical = false;
  String value;  // the whole element that encloses the extension's contents, an OCTET STRING
};
using ExtensionList = std::vector<X509Extension>;

struct ExtensionOid {
  static constexpr char kSubjectKeyId[] = "2.5.29.14";
  static constexpr char kKeyUsage[] = "2.5.29.15";
  static constexpr char kSubjectAltName[] = "2.5.29.17";
  static constexpr char kBasicConstraints[] = "2.5.29.19";
  static constexpr char kIssuingDistributionPoint[] = "2.5.29.28";  // of revocation lists
  static constexpr char kNameConstraints[] = "2.5.29.30";
  static constexpr char kCrlDistributionPoints[] = "2.5.29.31";
  static constexpr char kCertificatePolicies[] = "2.5.29.32";
  static constexpr char kPolicyMappings[] = "2.5.29.33";
  static constexpr char kPolicyConstraints[] = "2.5.29.36";
  static constexpr char kExtendedKeyUsage[] = "2.5.29.37";
  static constexpr char kInhibitAnyPolicy[] = "2.5.29.54";
  static constexpr char kAuthorityInfoAccess[] = "1.3.6.1.5.5.7.1.1";
};

[[nodiscard]] int X509ExtensionParse(ByteView der, X509Extension& extension);
void X509ExtensionWrite(const X509Extension& extension, DerWriter& writer);
// Every extension of a SEQUENCE is appended to the list.
[[nodiscard]] int ExtensionListParse(ByteView der, ExtensionList& list);

// The contents of the first extension with the identifier, a part of the list; empty without one.
ByteView ExtensionListFindValue(std::span<const X509Extension> list, std::string_view oid);
// Replaces the extension with the same identifier, or appends.
void ExtensionListSet(ExtensionList& list, const X509Extension& extension);

// Bits of a key usage. A second octet of the encoded bits holds nothing but kDecipherOnly.
struct KeyUsage {
  enum : uint32_t {
    kDigitalSignature = 0x80,
    kNonRepudiation = 0x40,
    kKeyEncipherment = 0x20,
    kDataEncipherment = 0x10,
    kKeyAgreement = 0x08,
    kCertificateSigning = 0x04,
    kCrlSigning = 0x02,
    kEncipherOnly = 0x01,
    kDecipherOnly = 0x8000,
  };
};

[[nodiscard]] int KeyUsageBitsParse(ByteView bit_string, uint32_t* usage);
// "Digital Signature, CRL Signing"; the other way round any text that holds such names counts.
[[nodiscard]] int KeyUsageText(uint32_t usage, ByteString& text);
uint32_t KeyUsageFromText(std::string_view text);

// Write the value of an extension; nothing for no usage at all.
void KeyUsageWrite(uint32_t usage, DerWriter& writer);
void ExtendedKeyUsageValueWrite(std::string_view comma_separated_oids, DerWriter& writer);

// The identifiers of a SEQUENCE, with ", " between them; of a damaged one those before the damage, and its code.
[[nodiscard]] int OidListText(ByteView der, ByteString& text);

}  // namespace tarn::pki
