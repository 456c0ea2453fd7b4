/*
 * Reads keys from their DER forms into the records of pubkey. PKCS #8 and SubjectPublicKeyInfo
 * share one path: the element is split, its AlgorithmIdentifier parsed, and a table row found
 * whose reader for private or public keys fills the KeyContainer. The functions for PKCS #1, DSA
 * and SEC 1 fill a single record instead; those for DSA and EC private keys first look at the
 * second element to tell PKCS #8 from the older form.
 */
#include "netlib/pki/keys/key_decoding.h"

#include <algorithm>
#include <string_view>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/scan.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/keys/attributes.h"
#include "netlib/pki/keys/ec_parameters.h"
#include "netlib/pubkey/keys.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

using pubkey::DsaKeyData;
using pubkey::EcCurveId;
using pubkey::EcKeyData;
using pubkey::RsaKeyData;

constexpr char kRsaOid[] = "1.2.840.113549.1.1.1", kRsaPssOid[] = "1.2.840.113549.1.1.10";
constexpr char kDsaOid[] = "1.2.840.10040.4.1", kEcOid[] = "1.2.840.10045.2.1";

// DER puts a zero byte before a positive number whose top bit is set. The contents 00 C1 stay 00
// C1 with kKept and become C1 with kDropped.
enum class LeadingZero { kKept, kDropped };

int ReadNumber(ByteView list, int place, LeadingZero zero, String& number) {
  return zero == LeadingZero::kDropped ? DerGetElementUnsigned(list, place, number)
                                       : DerGetElementValue(list, place, number);
}

// What lies in a SEQUENCE that is the first element.
int Enter(ByteView der, ByteView* list) {
  return DerGetElementValue(der, 0, list);
}

// Place 0 holds the version, so n is at 1, e at 2, and the loop takes places 3 to 8. The order of
// the list is the order of PKCS #1 and must not change.
int ReadRsaPrivateKey(ByteView der, LeadingZero zero, RsaKeyData& key) {
  ByteView list;
  if (int error = Enter(der, &list)) return error;
  if (int error = ReadNumber(list, 1, zero, key.n)) return error;
  if (int error = DerGetElementValue(list, 2, key.e)) return error;
  int place = 3;
  for (String* number : {&key.d, &key.p, &key.q, &key.dp, &key.dq, &key.q_inverse})
    if (int error = ReadNumber(list, place++, zero, *number)) return error;
  return 0;
}

// Serves both PKCS #8 and SubjectPublicKeyInfo, where p, q and g are the parameters of the
// algorithm and not part of the key itself.
int ReadDsaDomain(ByteView parameters, DsaKeyData& key) {
  ByteView list;
  if (int error = Enter(parameters, &list)) return error;
  int place = 0;
  for (String* number : {&key.p, &key.q, &key.g})
    if (int error = DerGetElementValue(list, place++, *number)) return error;
  return 0;
}

// Whether field [0] of a SEC 1 key may set the curve. In PKCS #8 read through the table, the
// AlgorithmIdentifier has already set it and the field is passed over; a bare SEC 1 key has no
// other place for it.
enum class InnerParameters { kRead, kIgnored };

// SEC 1, C.4
int ReadEcPrivateKey(ByteView der, InnerParameters parameters, EcKeyData& key) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (int error = DerGetElementValue(sequence.Child(1).Der(), 0, key.d)) return error;
  // Places 0 and 1 are the version and d. What follows is optional, so fields are told by their
  // tags and not by their places; other tags are passed over.
  for (int i = 2; i < sequence.ChildCount(); ++i) {
    const Asn1Element field = sequence.Child(i);
    if (field.Tag() == DerTag::Explicit(0) && parameters == InnerParameters::kRead)
      if (int error = EcParametersParse(field.Contents(), &key.curve_id)) return error;
    if (field.Tag() != DerTag::Explicit(1)) continue;
    ByteView point;
    if (int error = DerGetElementBitString(field.Contents(), 0, &point)) return error;
    if (int error = key.SetEncodedPoint(point)) return error;
  }
  return 0;
}

// The fields behind the key: [0] attributes, [1] the public key as a BIT STRING. Files of old have its bytes alone.
int ReadEdwardsExtras(Asn1Element& info, KeyContainer& key) {
  // Places 0 to 2 are the version, the algorithm and the private key.
  for (int i = 3; i < info.ChildCount(); ++i) {
    const Asn1Element field = info.Child(i);
    if (field.Tag() == DerTag::Explicit(0))
      if (int error = SafeBagAttributesParse(field.Der(), key.attribute_names, key.attribute_values))
        return error;
    if (field.Tag() != DerTag::Implicit(1)) continue;
    ByteView bits = field.Contents();
    // The contents of a BIT STRING start with a count of unused bits, while the bare form has
    // none. Public and private keys are equally long on these curves, so the length tells: for
    // Ed25519, 33 bytes against 32 lose the first, and 32 are kept. The private key must therefore
    // be read before this.
    if (bits.size() > key.edwards.encoded_private_key.View().size()) bits = bits.subspan(1);
    if (int error = key.edwards.encoded_public_key.Assign(bits)) return error;
  }
  return 0;
}

// The OCTET STRING at place 2 holds a whole PKCS #1 key. The kind is set last, so a failure before
// that leaves it as it was.
int ReadRsaInfo(Asn1Element& info, const AlgorithmIdentifier&, KeyContainer& key) {
  if (int error = ReadRsaPrivateKey(info.Child(2).Contents(), LeadingZero::kKept, key.rsa)) return error;
  if (info.Child(3).Tag() == DerTag::Explicit(0))
    if (int error = SafeBagAttributesParse(info.Child(3).Der(), key.attribute_names, key.attribute_values))
      return error;
  key.kind = KeyContainer::kRsa;
  return 0;
}

// The key itself is x alone. CompletePublicKey computes y, for which it needs the domain and x, so
// both are read first.
int ReadDsaInfo(Asn1Element& info, const AlgorithmIdentifier& algorithm, KeyContainer& key) {
  if (int error = ReadDsaDomain(algorithm.parameters, key.dsa)) return error;
  if (int error = DerGetElementValue(info.Child(2).Contents(), 0, key.dsa.x)) return error;
  key.kind = KeyContainer::kDsa;
  return key.dsa.CompletePublicKey();
}

// The curve comes from the algorithm's parameters, and is set before the inner key is read, since
// that may hold a point to decode.
int ReadEcInfo(Asn1Element& info, const AlgorithmIdentifier& algorithm, KeyContainer& key) {
  if (int error = EcParametersParse(algorithm.parameters, &key.ec.curve_id)) return error;
  if (int error = ReadEcPrivateKey(info.Child(2).Contents(), InnerParameters::kIgnored, key.ec)) return error;
  key.kind = KeyContainer::kEllipticCurve;
  return 0;
}

// RFC 8410, 7
int ReadEdwardsInfo(Asn1Element& info, const AlgorithmIdentifier& algorithm, KeyContainer& key) {
  // These algorithms have no curve parameters: the identifier itself names the curve.
  key.edwards.curve_id = pubkey::EcCurveIdFromOid(algorithm.algorithm.Data());
  // The private key is an OCTET STRING inside the OCTET STRING at place 2, so one more layer is
  // taken off here than for RSA.
  if (int error = DerGetElementValue(info.Child(2).Contents(), 0, key.edwards.encoded_private_key))
    return error;
  if (int error = ReadEdwardsExtras(info, key)) return error;
  // Runs after the extras, so that a public key in the file is already in place when the key is
  // completed.
  if (int error = pubkey::EccKeyComplete(key.edwards)) return error;
  key.kind = KeyContainer::kEdwards;
  return 0;
}

// The BIT STRING holds a PKCS #1 public key, so n and e lose their leading zero here. The readers
// of public keys set the kind first: after an error it says nothing about whether the numbers are
// there.
int ReadRsaSubject(const AlgorithmIdentifier&, ByteView bits, KeyContainer& key) {
  key.kind = KeyContainer::kRsa;
  return RsaPublicKeyDecode(bits, key.rsa);
}

int ReadDsaSubject(const AlgorithmIdentifier& algorithm, ByteView bits, KeyContainer& key) {
  key.kind = KeyContainer::kDsa;
  if (int error = ReadDsaDomain(algorithm.parameters, key.dsa)) return error;
  return DerGetElementValue(bits, 0, key.dsa.y);
}

// Here the bits are the encoded point itself, with no DER around it.
int ReadEcSubject(const AlgorithmIdentifier& algorithm, ByteView bits, KeyContainer& key) {
  key.kind = KeyContainer::kEllipticCurve;
  if (int error = EcParametersParse(algorithm.parameters, &key.ec.curve_id)) return error;
  return key.ec.SetEncodedPoint(bits);
}

int ReadEdwardsSubject(const AlgorithmIdentifier& algorithm, ByteView bits, KeyContainer& key) {
  key.kind = KeyContainer::kEdwards;
  key.edwards.curve_id = pubkey::EcCurveIdFromOid(algorithm.algorithm.Data());
  return key.edwards.encoded_public_key.Assign(bits);
}

// One algorithm: its dotted identifier and the readers for its two forms. Both are called without
// a null check, so a new row needs both.
struct AlgorithmRow {
  const char* oid;
  int (*read_private)(Asn1Element& info, const AlgorithmIdentifier& algorithm, KeyContainer& key);
  int (*read_public)(const AlgorithmIdentifier& algorithm, ByteView bits, KeyContainer& key);
};
// Keys for RSASSA-PSS are read as plain RSA keys and get the same kind; only
// PublicKeyInfo::algorithm still tells them apart. The last four rows can share their readers
// because those look the curve up by identifier.
constexpr AlgorithmRow kAlgorithms[] = {
    {kRsaOid, ReadRsaInfo, ReadRsaSubject},
    {kRsaPssOid, ReadRsaInfo, ReadRsaSubject},
    {kDsaOid, ReadDsaInfo, ReadDsaSubject},
    {kEcOid, ReadEcInfo, ReadEcSubject},
    {"1.3.101.112", ReadEdwardsInfo, ReadEdwardsSubject},
    {"1.3.101.113", ReadEdwardsInfo, ReadEdwardsSubject},
    {"1.3.101.110", ReadEdwardsInfo, ReadEdwardsSubject},
    {"1.3.101.111", ReadEdwardsInfo, ReadEdwardsSubject},
};

// Null for an unknown identifier, which the callers treat differently: an error for a private key,
// no key for a public one.
const AlgorithmRow* FindAlgorithm(const AlgorithmIdentifier& algorithm) {
  for (const AlgorithmRow& row : kAlgorithms)
    if (algorithm.algorithm == row.oid) return &row;
  return nullptr;
}

}  // namespace

int RsaPrivateKeyDecode(ByteView der, RsaKeyData& key) {
  return ReadRsaPrivateKey(der, LeadingZero::kDropped, key);
}

int RsaPublicKeyDecode(ByteView der, RsaKeyData& key) {
  ByteView list;
  if (int error = Enter(der, &list)) return error;
  if (int error = DerGetElementUnsigned(list, 0, key.n)) return error;
  return DerGetElementUnsigned(list, 1, key.e);
}

// This form has no version in front, so p is at place 0 and y at place 3.
int DsaPublicKeyDecode(ByteView der, DsaKeyData& key) {
  ByteView list;
  if (int error = Enter(der, &list)) return error;
  int place = 0;
  for (String* number : {&key.p, &key.q, &key.g, &key.y})
    if (int error = DerGetElementUnsigned(list, place++, *number)) return error;
  return 0;
}

int DsaPrivateKeyDecode(ByteView der, DsaKeyData& key) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  // In PKCS #8 the second element is the AlgorithmIdentifier, a SEQUENCE and so constructed; in
  // the older form it is the INTEGER p, which is primitive.
  if (sequence.Child(1).IsConstructed()) {
    PublicKeyInfo info;
    if (int error = KeyParseByAlgorithmOid(der, info)) return error;
    // PKCS #8 of another algorithm parses without error, so the kind has to be looked at before
    // the DSA record is taken.
    if (info.key.kind != KeyContainer::kDsa) return PkiError::kBadElement;
    key = std::move(info.key.dsa);
    return 0;
  }
  // Place 0 is the version; p is at 1 and x, the private number, comes last at 5.
  int place = 1;
  for (String* number : {&key.p, &key.q, &key.g, &key.y, &key.x})
    if (int error = DerGetElementValue(sequence.Child(place++).Der(), 0, *number)) return error;
  return 0;
}

int EcPrivateKeyDecode(ByteView der, EcKeyData& key) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  // In SEC 1 the second element is the OCTET STRING with d, which is primitive; in PKCS #8 it is
  // the AlgorithmIdentifier.
  if (!sequence.Child(1).IsConstructed()) return ReadEcPrivateKey(der, InnerParameters::kRead, key);
  AlgorithmIdentifier algorithm;
  if (int error = AlgorithmIdentifierParse(sequence.Child(1).Der(), algorithm)) return error;
  if (int error = EcParametersParse(algorithm.parameters, &key.curve_id)) return error;
  return ReadEcPrivateKey(sequence.Child(2).Contents(), InnerParameters::kRead, key);
}

int KeyParseByAlgorithmOid(ByteView der, PublicKeyInfo& info) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (sequence.ChildCount() < 2) return PkiError::kMalformed;
  if (int error = AlgorithmIdentifierParse(sequence.Child(1).Der(), info.algorithm)) return error;
  const AlgorithmRow* row = FindAlgorithm(info.algorithm);
  return row != nullptr ? row->read_private(sequence, info.algorithm, info.key) : int{PkiError::kBadElement};
}

int KeyParseByAlgorithmName(ByteView der, PublicKeyInfo& info) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  // Success with info.key left as it was, like the unknown algorithm below. A result of 0 thus
  // doesn't mean that there is a key; callers have to look at its kind.
  if (sequence.ChildCount() != 2) return 0;
  if (int error = AlgorithmIdentifierParse(sequence.Child(0).Der(), info.algorithm)) return error;
  const AlgorithmRow* row = FindAlgorithm(info.algorithm);
  if (row == nullptr) return 0;
  ByteView bits;
  if (int error = DerGetElementBitString(sequence.Child(1).Der(), 0, &bits)) return error;
  return row->read_public(info.algorithm, bits, info.key);
}

// Parses into a local first, so a failure leaves the caller's key alone. An unknown algorithm
// replaces it with an empty container.
int SubjectPublicKeyInfoToKey(ByteView der, KeyContainer& key) {
  PublicKeyInfo info;
  if (int error = KeyParseByAlgorithmName(der, info)) return error;
  key = std::move(info.key);
  return 0;
}

// Stricter about the count than KeyParseByAlgorithmName, but the algorithm isn't looked at, so
// bits of unknown algorithms come out too.
int SubjectPublicKeyInfoParse(ByteView der, ByteView* bits) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (sequence.ChildCount() != 2) return PkiError::kBadElement;
  return DerGetElementBitString(sequence.Child(1).Der(), 0, bits);
}

// Padding counts as characters, white space doesn't. "QUI=" has four and passes, "QUI" has three
// and fails, and a text that is empty or all white space fails as well.
bool IsBase64Text(ByteView text) {
  size_t characters = 0, padding = 0;
  for (uint8_t byte : text) {
    const char c = static_cast<char>(byte);
    if (IsSpaceChar(c)) continue;
    // Fails on a third '=', on a character outside the alphabet, and on a digit behind padding, as
    // in "QQ=A".
    if (c == '=' ? ++padding > 2 : !IsBase64Digit(c) || padding > 0) return false;
    ++characters;
  }
  return characters > 0 && characters % 4 == 0;
}

}  // namespace tarn::pki
