#include "netlib/pki/keys/algorithm.h"

#include <algorithm>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/errors.h"
#include "netlib/pubkey/operations.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

using pubkey::PssParameters;

constexpr char kRsassaPss[] = "1.2.840.113549.1.1.10";

// The mask's identifier has the one of its hash as parameters.
int ParseMaskGeneration(ByteView der, PssParameters& pss) {
  AlgorithmIdentifier mask;
  if (int error = AlgorithmIdentifierParse(der, mask)) return error;
  pss.mask_gen_algorithm = mask.algorithm;
  if (mask.parameters.IsEmpty()) return 0;
  return AlgorithmIdentifierParse(mask.parameters, pss.mask_gen_hash);
}

// RFC 4055, 3.1
int PssParametersParse(ByteView der, PssParameters& pss) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  for (const Asn1Element& field : sequence.Children()) {
    const ByteView value = field.Contents();
    int error = 0;
    if (field.Tag() == DerTag::Explicit(0)) error = AlgorithmIdentifierParse(value, pss.hash_algorithm);
    if (field.Tag() == DerTag::Explicit(1)) error = ParseMaskGeneration(value, pss);
    if (field.Tag() == DerTag::Explicit(2)) error = DerGetElement(value, 0, &pss.salt_length);
    if (field.Tag() == DerTag::Explicit(3)) error = DerGetElement(value, 0, &pss.trailer_field);
    if (error != 0) return error;
  }
  return 0;
}

// What the identifiers of a key's signatures begin with.
struct SignatureArc {
  KeyContainer::Kind kind;
  std::string_view arc;
};
constexpr SignatureArc kSignatureArcs[] = {
    {KeyContainer::kRsa, "1.2.840.113549.1.1."},   {KeyContainer::kRsa, "1.3.14.3.2."},
    {KeyContainer::kDsa, "1.2.840.10040.4."},      {KeyContainer::kDsa, "1.3.14.3.2."},
    {KeyContainer::kDsa, "2.16.840.1.101.3.4.3."}, {KeyContainer::kEllipticCurve, "1.2.840.10045.4."},
    {KeyContainer::kEdwards, "1.3.101."},
};

// RSA: as long as the modulus and smaller. DSA and elliptic curves: two numbers in DER.
bool IsInItsForm(const KeyContainer& key, ByteView signature) {
  if (key.kind == KeyContainer::kEdwards) return true;
  if (key.kind == KeyContainer::kRsa) {
    String modulus = key.rsa.n;
    pubkey::StripLeadingZeros(modulus);
    return signature.size() == ByteView(modulus).size() &&
           std::ranges::lexicographical_compare(signature, ByteView(modulus));
  }
  const ByteView numbers = Asn1Element(signature).Contents();
  String r, s;
  if (DerGetElementUnsigned(numbers, 0, r) != 0 || DerGetElementUnsigned(numbers, 1, s) != 0) return false;
  DerWriter writer;
  writer.Sequence([&] {
    writer.AppendUnsignedInteger(r);
    writer.AppendUnsignedInteger(s);
  });
  return std::ranges::equal(writer.Bytes(), signature);
}

struct RsaSignature {
  const char* hash;
  const char* oid;
};
constexpr RsaSignature kRsaSignatures[] = {
    // in this order: a name may hold another
    {"MD2", "1.2.840.113549.1.1.2"},     {"MD5", "1.2.840.113549.1.1.4"},
    {"SHA1", "1.2.840.113549.1.1.5"},    {"SHA-1", "1.2.840.113549.1.1.5"},
    {"SHA256", "1.2.840.113549.1.1.11"}, {"SHA-256", "1.2.840.113549.1.1.11"},
    {"SHA384", "1.2.840.113549.1.1.12"}, {"SHA-384", "1.2.840.113549.1.1.12"},
    {"SHA512", "1.2.840.113549.1.1.13"}, {"SHA-512", "1.2.840.113549.1.1.13"},
    {"SHA224", "1.2.840.113549.1.1.14"}, {"SHA-224", "1.2.840.113549.1.1.14"},
};

struct KeyName {
  const char* oid;
  const char* name;
};
constexpr KeyName kKeyNames[] = {
    {"1.2.840.113549.1.1.1", "RSA"}, {kRsassaPss, "RSA"},
    {"1.2.840.10040.4.1", "DSA"},    {"1.2.840.10045.2.1", "IdEcPublicKey"},
    {"1.3.101.112", "EdDSA"},        {"1.3.101.113", "EdDSA"},
    {"1.3.101.110", "EdDSA"},        {"1.3.101.111", "EdDSA"},
};

}  // namespace

int AlgorithmIdentifierParse(ByteView der, AlgorithmIdentifier& algorithm) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (sequence.ChildCount() == 0) return PkiError::kMalformed;
  AlgorithmIdentifier parsed;
  if (int error = DerGetElementOid(sequence.Child(0).Der(), 0, parsed.algorithm)) return error;
  if (int error = parsed.parameters.Assign(sequence.Child(1).Der())) return error;
  if (parsed.algorithm == kRsassaPss) {
    parsed.pss_params = std::make_unique<PssParameters>();
    if (!parsed.parameters.IsEmpty())
      if (int error = PssParametersParse(parsed.parameters, *parsed.pss_params)) return error;
  }
  algorithm = std::move(parsed);
  return 0;
}

void AlgorithmIdentifierWrite(const AlgorithmIdentifier& algorithm, AbsentParameters absent,
                              DerWriter& writer) {
  writer.Sequence([&] {
    writer.AppendOid(algorithm.algorithm.View());
    if (!algorithm.parameters.IsEmpty())
      writer.AppendEncoded(algorithm.parameters);
    else if (absent == AbsentParameters::kNull)
      writer.AppendNull();
  });
}

int SignatureVerify(const KeyContainer& key, ByteView signature, ByteView data,
                    const AlgorithmIdentifier& algorithm) {
  const bool is_of_kind = std::ranges::any_of(kSignatureArcs, [&](const SignatureArc& row) {
    return row.kind == key.kind && algorithm.algorithm.View().starts_with(row.arc);
  });
  // The mask is computed with the message's hash.
  const PssParameters* pss = algorithm.pss_params.get();
  const bool has_own_mask =
      pss != nullptr && !(pss->mask_gen_hash.algorithm == pss->hash_algorithm.algorithm);
  if (!is_of_kind || has_own_mask || !IsInItsForm(key, signature)) return Error::kRefused;
  return pubkey::VerifyDataSignature(key, signature, data, algorithm);
}

const char* KeyAlgorithmName(const AlgorithmIdentifier& algorithm) {
  for (const KeyName& row : kKeyNames)
    if (algorithm.algorithm == row.oid) return row.name;
  return "Unknown";
}

const char* SignatureOidForKey(const KeyContainer& key, const char* hash_name) {
  static constexpr char kDsaWithSha1[] = "1.2.840.10040.4.3";
  if (key.kind == KeyContainer::kDsa) return kDsaWithSha1;
  if (key.kind == KeyContainer::kEllipticCurve) return pubkey::EcSignatureOidForCurve(key.ec.curve_id);
  if (key.kind == KeyContainer::kEdwards) return pubkey::EcCurveOid(key.edwards.curve_id);
  if (hash_name == nullptr) return "";
  for (const RsaSignature& row : kRsaSignatures)
    if (StrIStrA(hash_name, row.hash) != nullptr) return row.oid;
  return hash_name;
}

}  // namespace tarn::pki
