/*
 * Turns the parameters of an EC key into a curve identifier. An OBJECT IDENTIFIER is looked up
 * directly; a SEQUENCE of numbers is read into an EcCurveParams, whose table id is then compared
 * with those of a short list of curves. The caller's curve_id is written only on success.
 */
#include "netlib/pki/keys/ec_parameters.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

using pubkey::BigNumber;
using pubkey::EcCurveId;
using pubkey::EcCurveParams;

// Curves that may be given by their numbers. One that is absent here is refused in that form with
// kBadElement, even if its identifier would be accepted.
constexpr int kExplicitCurves[] = {EcCurveId::kSecp256r1, EcCurveId::kSecp384r1, EcCurveId::kSecp521r1,
                                   EcCurveId::kSecp160k1, EcCurveId::kSecp192k1, EcCurveId::kSecp224k1,
                                   EcCurveId::kSecp256k1};

// SEC 1, C.2: version, field, curve, base point, order, cofactor.
int ReadNumbers(const Asn1Element& parameters, EcCurveParams& curve) {
  constexpr uint8_t kUncompressed = 4;
  // Both are contents without the outer header, so place 1 of the field is p, behind the field's
  // type, and places 0 and 1 of the equation are a and b.
  const ByteView field = parameters.Child(1).Contents(), equation = parameters.Child(2).Contents();
  ByteView a, b, point;
  if (int error = DerGetElementUnsigned(field, 1, curve.p)) return error;
  if (int error = DerGetElementValue(equation, 0, &a)) return error;
  if (int error = DerGetElementValue(equation, 1, &b)) return error;
  if (int error = DerGetElementValue(parameters.Child(3).Der(), 0, &point)) return error;
  if (int error = DerGetElementUnsigned(parameters.Child(4).Der(), 0, curve.n)) return error;
  // One byte for the form and at least one for each coordinate; a compressed point is refused. For
  // secp256r1 there are 65 bytes: 1 + 32 + 32.
  if (point.size() < 3 || point[0] != kUncompressed) return PkiError::kBadElement;
  point = point.subspan(1);
  // p was read without its sign byte, so this is the field's length, 32 for secp256r1, and the
  // four values below are brought to it.
  const int length = curve.p.Length();
  if (int error = BigNumber::ToBytes(a, length, curve.a)) return error;
  if (int error = BigNumber::ToBytes(b, length, curve.b)) return error;
  if (int error = BigNumber::ToBytes(point.first(point.size() / 2), length, curve.gx)) return error;
  if (int error = BigNumber::ToBytes(point.subspan(point.size() / 2), length, curve.gy)) return error;
  curve.field_kind = EcCurveParams::FieldKind::kPrime;
  return 0;
}

}  // namespace

int EcParametersParse(ByteView der, int* curve_id) {
  Asn1Element parameters(der);
  if (parameters.Tag() == DerTag::kObjectId) {
    String oid;
    if (int error = DerGetElementOid(der, 0, oid)) return error;
    const int named = pubkey::EcCurveIdFromOid(oid.Data());
    if (named == EcCurveId::kNone) return Error::kRefused;
    *curve_id = named;
    return 0;
  }
  if (parameters.Tag() != DerTag::kSequence) return PkiError::kBadElement;
  EcCurveParams curve;
  if (int error = parameters.ParseChildren()) return error;
  if (int error = ReadNumbers(parameters, curve)) return error;
  const int table_id = curve.GetId();
  for (int id : kExplicitCurves) {
    if (pubkey::EcCurveTableId(id) != table_id) continue;
    *curve_id = id;
    return 0;
  }
  return PkiError::kBadElement;
}

}  // namespace tarn::pki
