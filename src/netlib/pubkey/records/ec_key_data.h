// A key on an elliptic curve as key files, certificates and engines hand it to each other. On the Edwards and
// Montgomery curves only the two encoded keys are used, on all others only d, x and y: unsigned numbers, the most
// significant byte first.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

class EcCurveParams;

struct EcCurveId {
  enum : int {
    kNone = -1,
    kSecp256r1 = 0,
    kSecp384r1 = 1,
    kSecp521r1 = 2,
    kEd25519 = 3,
    kEd448 = 4,
    kX25519 = 5,
    kX448 = 6,
    kSecp160k1 = 7,
    kSecp192k1 = 8,
    kSecp224k1 = 9,
    kSecp256k1 = 10,
    kBrainpoolP160r1 = 11,
    kBrainpoolP192r1 = 12,
    kBrainpoolP224r1 = 13,
    kBrainpoolP256r1 = 14,
    kBrainpoolP320r1 = 15,
    kBrainpoolP384r1 = 16,
    kBrainpoolP512r1 = 17,
    kBrainpoolP160t1 = 18,
    kBrainpoolP192t1 = 19,
    kBrainpoolP224t1 = 20,
    kBrainpoolP256t1 = 21,
    kBrainpoolP320t1 = 22,
    kBrainpoolP384t1 = 23,
    kBrainpoolP512t1 = 24,
    kCount = 25,
  };
};

// True for the curves whose keys are byte strings of their own form: Ed25519, Ed448, X25519, X448.
constexpr bool HasEncodedKeys(int curve_id) {
  return curve_id >= EcCurveId::kEd25519 && curve_id <= EcCurveId::kX448;
}

struct EcKeyData {
  String d;     // the private value
  String x, y;  // the public point
  int curve_id = EcCurveId::kSecp256r1;
  const EcCurveParams* curve = nullptr;  // of that id, when somebody has looked it up; never owned
  String encoded_public_key;
  String encoded_private_key;

  void Clear() { *this = EcKeyData(); }
  void Assign(const EcKeyData& source, bool with_private_key);

  bool HasPrivateKey() const { return !(HasEncodedKeys(curve_id) ? encoded_private_key : d).IsEmpty(); }
  bool HasPublicKey() const {
    return HasEncodedKeys(curve_id) ? !encoded_public_key.IsEmpty() : !x.IsEmpty() && !y.IsEmpty();
  }
};

}  // namespace tarn::pubkey
