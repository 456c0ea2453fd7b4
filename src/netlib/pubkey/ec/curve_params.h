// The parameters of an elliptic curve, and the curves that keys can name.
//
//   const EcCurveParams* curve = EcCurveOf(key.curve_id);   // null for an id without a curve
//
// A curve has two numbers: the id that keys carry (EcCurveId) and its place in the table of published parameters,
// which also holds curves that no key can be on. The predefined curves live as long as the process, and any thread
// may read them.
#pragma once

#include <cstdint>

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct EcTableId {
  enum : int {
    kSecp256r1 = 0,
    kSecp384r1 = 1,
    kSecp521r1 = 2,
    kCurve25519 = 3,  // also of Ed25519
    kCurve448 = 4,
    kSecp160k1 = 7,
    kSecp192k1 = 10,
    kSecp224k1 = 12,
    kSecp256k1 = 14,
    kBrainpoolP160r1 = 64,  // then the twisted form, then the next size
    kBrainpoolP512t1 = 77,
    kUnknown = 80,  // explicit parameters of no predefined curve
    kNone = -1,
  };
};

class EcCurveParams {
 public:
  enum class FieldKind { kNone = 0x6000, kPrime = 0x6001, kBinary = 0x6002 };

  // Numbers are unsigned, the most significant byte first; a, b, gx and gy are as long as p.
  String p;  // the field's prime, or its polynomial over GF(2)
  String a, b;
  String gx, gy;
  String n;  // the base point's order
  String seed;
  uint32_t h = 0;  // cofactor
  FieldKind field_kind = FieldKind::kNone;

  EcCurveParams() = default;
  // kEcUnsupported for an id that the table lacks; kUnknown gives parameters without a field.
  [[nodiscard]] int Load(int table_id);

  int FieldByteLength() const;
  bool IsValid() const;

  // The table's id of these parameters, kUnknown for those of no predefined curve. Seed and cofactor don't count.
  int GetId();

  static const EcCurveParams* FindPredefined(int table_id);

 private:
  bool Equals(const EcCurveParams& other) const;

  int table_id_ = EcTableId::kNone;
};

// All are -1 for an id that is no curve's. The field's size, in bytes, is that of private keys and of coordinates, the
// order's that of either half of a signature.
int EcCurveFieldSize(int curve_id);
int EcCurveOrderSize(int curve_id);
int EcCurveTableId(int curve_id);

const EcCurveParams* EcCurveOf(int curve_id);

}  // namespace tarn::pubkey
