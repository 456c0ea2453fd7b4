// What a key record can do that takes the arithmetic of its curve.
#include <utility>

#include "netlib/crypto/random/random_generator.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/point_encoding.h"
#include "netlib/pubkey/ec/prime_curve.h"
#include "netlib/pubkey/edwards/eddsa.h"
#include "netlib/pubkey/edwards/x25519.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

int EncodedPublicFromPrivate(int curve_id, ByteView private_key, ByteString& out) {
  switch (curve_id) {
    case EcCurveId::kEd25519:
      return Ed25519PublicFromSeed(private_key, out);
    case EcCurveId::kEd448:
      return Ed448PublicFromSeed(private_key, out);
    case EcCurveId::kX25519:
      return X25519PublicFromPrivate(private_key, out);
    case EcCurveId::kX448:
      return X448PublicFromPrivate(private_key, out);
  }
  return PubkeyError::kEcUnsupported;
}

// Expects a record with its curve id set and no public key, else ComputePublicKey at the end would
// return without deriving anything.
int GenerateEncodedKeys(EcKeyData& key) {
  String& private_key = key.encoded_private_key;
  if (int error = crypto::RandomGenerator::FillString(EcCurveFieldSize(key.curve_id), private_key))
    return error;
  // The X25519 and X448 keys are stored clamped. An Ed25519 or Ed448 key stays as drawn, since it
  // is a seed that is hashed before a scalar is taken from it.
  if (key.curve_id == EcCurveId::kX25519) ClampCurve25519Scalar(private_key.Bytes());
  if (key.curve_id == EcCurveId::kX448) ClampCurve448Scalar(private_key.Bytes());
  return key.ComputePublicKey();
}

// A part that is missing passes, so a record with only one of the two keys can still be valid.
bool HasCurveLength(const EcKeyData& key, const String& encoded) {
  return encoded.IsEmpty() || encoded.Length() == EcCurveFieldSize(key.curve_id);
}

using Conversion = int (*)(ByteView, ByteString&);

// Converts the parts that are there and leaves a missing one missing. The result is built aside
// and moved at the end, so out stays as it was on an error and may be the same record as key.
int Convert(const EcKeyData& key, int from, int to, Conversion convert_private, Conversion convert_public,
            EcKeyData& out) {
  if (key.curve_id != from) return PubkeyError::kEcUnsupported;
  EcKeyData converted;
  converted.curve_id = to;
  if (key.HasPrivateKey())
    if (int error = convert_private(key.encoded_private_key, converted.encoded_private_key)) return error;
  if (key.HasPublicKey())
    if (int error = convert_public(key.encoded_public_key, converted.encoded_public_key)) return error;
  out = std::move(converted);
  return 0;
}

// That the private part gives the public one. A key with one part alone passes.
bool IsPair(const EcKeyData& key) {
  if (!key.HasPrivateKey() || !key.HasPublicKey()) return true;
  EcKeyData derived;
  derived.Assign(key, true);
  // With the public part left in, ComputePublicKey would return 0 at once and the key would be
  // compared with itself.
  derived.encoded_public_key.Clear();
  derived.x.Clear();
  return derived.ComputePublicKey() == 0 && derived.encoded_public_key == key.encoded_public_key &&
         SameNumber(derived.x, key.x) && SameNumber(derived.y, key.y);
}

}  // namespace

int EcKeyData::GenerateKey(int new_curve_id) {
  EcKeyData made;
  made.curve_id = new_curve_id;
  const EcPrimeCurve* prime_curve = EcPrimeCurve::Of(new_curve_id);
  if (prime_curve == nullptr && !HasEncodedKeys(new_curve_id)) return PubkeyError::kEcUnsupported;
  if (int error = prime_curve != nullptr ? prime_curve->GenerateKey(made.d, made.x, made.y)
                                         : GenerateEncodedKeys(made))
    return error;
  *this = std::move(made);
  return 0;
}

// A result of 0 also means that there was nothing to do: without a private key the record stays
// without a public one, and a public key already there is not recomputed.
int EcKeyData::ComputePublicKey() {
  if (!HasPrivateKey() || HasPublicKey()) return 0;
  if (HasEncodedKeys(curve_id))
    return EncodedPublicFromPrivate(curve_id, encoded_private_key, encoded_public_key);
  const EcPrimeCurve* prime_curve = EcPrimeCurve::Of(curve_id);
  return prime_curve != nullptr ? prime_curve->PublicFromPrivate(d, x, y) : PubkeyError::kEcInvalidKey;
}

// Without full, keys kept as byte strings are tested for their length and the others only for
// presence. With it, the two parts have to match as well, and on a prime curve the point has to
// lie on it and d has to be a private value of it.
bool EcKeyData::IsValid(bool full) const {
  if (!HasPrivateKey() && !HasPublicKey()) return false;
  if (HasEncodedKeys(curve_id))
    return HasCurveLength(*this, encoded_private_key) && HasCurveLength(*this, encoded_public_key) &&
           (!full || IsPair(*this));
  if (!full) return true;
  const EcPrimeCurve* prime_curve = EcPrimeCurve::Of(curve_id);
  return prime_curve != nullptr && (!HasPublicKey() || prime_curve->IsOnCurve(x, y)) &&
         (!HasPrivateKey() || prime_curve->IsPrivateValue(d)) && IsPair(*this);
}

// The record's curve_id has to be set before, since it gives the length of the coordinates. The
// encoding of infinity succeeds and leaves x and y empty.
int EcKeyData::SetEncodedPoint(ByteView octets) {
  return EcDecodePoint(octets, curve_id, x, y) ? 0 : PubkeyError::kEcInvalidKey;
}

// A record without x and y gets kEcInvalidKey from EcPointEncode.
int EcKeyData::GetEncodedPoint(bool compressed, ByteString& out) const {
  const EcPointForm form = compressed ? EcPointForm::kCompressed : EcPointForm::kUncompressed;
  return EcPointEncode(x, y, curve_id, form, out);
}

int EcKeyData::Ed25519ToX25519(EcKeyData& out) const {
  return Convert(*this, EcCurveId::kEd25519, EcCurveId::kX25519, Ed25519SeedToX25519, Ed25519PublicToX25519,
                 out);
}

int EcKeyData::Ed448ToX448(EcKeyData& out) const {
  return Convert(*this, EcCurveId::kEd448, EcCurveId::kX448, Ed448SeedToX448, Ed448PublicToX448, out);
}

}  // namespace tarn::pubkey
