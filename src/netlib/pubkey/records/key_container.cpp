/*
 * Uses kind to hand each question to the one record in use. The three copiers for single kinds
 * work on a local copy, complete it where needed and replace the caller's key only at the end, so
 * an error leaves that key as it was. CopyPublic builds on them. Attributes are two parallel
 * lists, in which a name and its value share an index.
 */
#include "netlib/pubkey/records/key_container.h"

#include <algorithm>
#include <utility>

#include "netlib/base/errors.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/keys.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

// The fields come as member pointers, so one comparison serves RSA, DSA and curve records. An
// absent number equals one made of zeros only.
template <typename Key, size_t kCount>
bool SameNumbers(const Key& a, const Key& b, String Key::*const (&numbers)[kCount]) {
  return std::all_of(std::begin(numbers), std::end(numbers),
                     [&](String Key::*number) { return SameNumber(a.*number, b.*number); });
}

}  // namespace

bool KeyContainer::HasPrivateKey() const {
  switch (kind) {
    case kRsa:
      return rsa.HasPrivateKey();
    case kDsa:
      return dsa.HasPrivateKey();
    case kEllipticCurve:
      return ec.HasPrivateKey();
    case kEdwards:
      return edwards.HasPrivateKey();
    case kNoKey:
      break;
  }
  return false;
}

int KeyContainer::KeyBits() const {
  if (kind == kRsa) return rsa.ModulusBytes() * 8;
  if (kind == kDsa) return dsa.KeyBits();
  if (kind == kNoKey) return 0;
  // The field of this curve takes 66 bytes, and 66 * 8 would give 528.
  constexpr int kSecp521Bits = 521;
  const int curve_id = kind == kEdwards ? edwards.curve_id : ec.curve_id;
  return curve_id == EcCurveId::kSecp521r1 ? kSecp521Bits : EcCurveFieldSize(curve_id) * 8;
}

// Private parts count too, so a key pair differs from its public copy. Attributes are not
// compared, nor are j, seed and counter of a DSA key.
bool KeyContainer::Equals(const KeyContainer& other) const {
  if (kind != other.kind) return false;
  using Rsa = RsaKeyData;
  using Dsa = DsaKeyData;
  using Ec = EcKeyData;
  switch (kind) {
    case kRsa:
      return SameNumbers(rsa, other.rsa,
                         {&Rsa::e, &Rsa::n, &Rsa::p, &Rsa::q, &Rsa::dp, &Rsa::dq, &Rsa::q_inverse, &Rsa::d});
    case kDsa:
      return SameNumbers(dsa, other.dsa, {&Dsa::p, &Dsa::q, &Dsa::g, &Dsa::y, &Dsa::x});
    case kEllipticCurve:
      return ec.curve_id == other.ec.curve_id && SameNumbers(ec, other.ec, {&Ec::x, &Ec::y, &Ec::d});
    case kEdwards:
      // Encoded keys are byte strings and not numbers, so here a zero in front makes a difference.
      return edwards.curve_id == other.edwards.curve_id &&
             edwards.encoded_public_key == other.edwards.encoded_public_key &&
             edwards.encoded_private_key == other.edwards.encoded_private_key;
    case kNoKey:
      break;
  }
  // Reached with kNoKey on both sides: two containers without a key are equal.
  return true;
}

int KeyContainer::CopyPublic(KeyContainer& out) const {
  KeyContainer copy;
  copy.kind = kind;
  // At most one of the copiers runs. With kNoKey none does, and the output becomes an empty
  // container without an error.
  int error = 0;
  if (kind == kRsa) error = CopyRsaKey(copy.rsa, true);
  if (kind == kDsa) error = CopyDsaKey(copy.dsa, true);
  if (kind == kEllipticCurve) error = CopyEcKey(copy.ec, true);
  if (kind == kEdwards) error = CopyEcKey(copy.edwards, true);
  if (error == 0) out = std::move(copy);
  return error;
}

int KeyContainer::CopyRsaKey(RsaKeyData& key, bool public_only) const {
  if (kind != kRsa) return Error::kRefused;
  RsaKeyData complete;
  // The modulus and the exponent are taken as they stand; only a whole key goes through
  // RsaKeyComplete, which can fail.
  if (public_only) {
    complete.e = rsa.e;
    complete.n = rsa.n;
  } else {
    complete = rsa;
    if (int error = RsaKeyComplete(complete)) return error;
  }
  key = std::move(complete);
  return 0;
}

int KeyContainer::CopyEcKey(EcKeyData& key, bool public_only) const {
  if (kind != kEllipticCurve && kind != kEdwards) return Error::kRefused;
  EcKeyData complete = kind == kEdwards ? edwards : ec;
  if (int error = EccKeyComplete(complete)) return error;
  // Assign leaves the private fields alone for a public copy, so without this an old private key
  // would stay beside the new public part.
  key.Clear();
  key.Assign(complete, !public_only);
  return 0;
}

int KeyContainer::CopyDsaKey(DsaKeyData& key, bool public_only) const {
  if (kind != kDsa) return Error::kRefused;
  DsaKeyData complete = dsa;
  if (int error = complete.CompletePublicKey()) return error;
  // Only now may x go, because CompletePublicKey needs it to compute a missing y.
  if (public_only) complete.x.Clear();
  key = std::move(complete);
  return 0;
}

const char* KeyContainer::GetAttribute(std::string_view name) const {
  return attribute_values.GetAt(attribute_names.IndexOf(name));
}

int KeyContainer::SetAttribute(std::string_view name, std::string_view value) {
  // A name that is already there keeps its place and gets the new value; otherwise both lists grow
  // by one.
  const int index = attribute_names.IndexOf(name);
  if (index >= 0) return attribute_values.SetAt(index, value);
  if (int error = attribute_values.Append(value)) return error;
  return attribute_names.Append(name);
}

}  // namespace tarn::pubkey
