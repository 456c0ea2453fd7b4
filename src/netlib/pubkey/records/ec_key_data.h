// A key on an elliptic curve as key files, certificates and engines hand it to each other. On the Edwards and
// Montgomery curves only the two encoded keys are used, on all others only d, x and y: unsigned numbers, the most
// significant byte first.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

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
  String encoded_public_key;
  String encoded_private_key;

  void Clear() { *this = EcKeyData(); }
  void Assign(const EcKeyData& source, bool with_private_key);

  bool HasPrivateKey() const { return !(HasEncodedKeys(curve_id) ? encoded_private_key : d).IsEmpty(); }
  bool HasPublicKey() const {
    return HasEncodedKeys(curve_id) ? !encoded_public_key.IsEmpty() : !x.IsEmpty() && !y.IsEmpty();
  }

  // Replaces everything with a new key on that curve. kEcUnsupported for an id that has none.
  [[nodiscard]] int GenerateKey(int new_curve_id);
  // Fills the public part from the private one, if only that is there.
  [[nodiscard]] int ComputePublicKey();

  // That there is a private or a public part and that the encoded ones have the curve's length; with `full` also that
  // both parts belong to the curve and to each other.
  bool IsValid(bool full) const;

  // x and y as key formats encode them (SEC 1, 2.3): 0x04 before both, or 0x02 or 0x03 before x alone. For curves
  // without encoded keys; kEcInvalidKey for what is no point.
  [[nodiscard]] int SetEncodedPoint(ByteView octets);
  [[nodiscard]] int GetEncodedPoint(bool compressed, ByteString& out) const;

  // The key for signatures as one for key agreement. kEcUnsupported for a key on another curve, kEcInvalidKey for a
  // public part that is no point.
  [[nodiscard]] int Ed25519ToX25519(EcKeyData& out) const;
  [[nodiscard]] int Ed448ToX448(EcKeyData& out) const;
};

}  // namespace tarn::pubkey
