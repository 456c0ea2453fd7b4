// Points of y * y + x * y = x ^ 3 + a * x ^ 2 + b over GF(2^m). No key can be on such a curve: this serves
// parameters with a binary field.
//
//   const BinaryCurve curve(params);
//   const BinaryPoint point = curve.Multiply(curve.Base(), scalar);
#pragma once

#include "netlib/pubkey/ec/binary_field.h"
#include "netlib/pubkey/ec/curve_params.h"

namespace tarn::pubkey {

struct BinaryPoint {
  BinaryElement x, y;
  bool is_infinity = false;  // then both are zero

  static BinaryPoint Infinity() { return {{}, {}, true}; }
  friend bool operator==(const BinaryPoint&, const BinaryPoint&) = default;
};

class BinaryCurve {
 public:
  explicit BinaryCurve(const EcCurveParams& params);  // of FieldKind::kBinary

  const BinaryPoint& Base() const { return base_; }
  bool IsOnCurve(const BinaryPoint& point) const;
  BinaryPoint Add(const BinaryPoint& p, const BinaryPoint& q) const;
  BinaryPoint Double(const BinaryPoint& p) const;
  BinaryPoint Multiply(const BinaryPoint& point, ByteView scalar) const;  // the most significant byte first

  // A point's y as one bit beside x, and back (SEC 1, 2.3.4); false when no point has such an x.
  bool CompressBit(const BinaryPoint& point) const;
  [[nodiscard]] bool DecompressY(bool bit, const BinaryElement& x, BinaryElement* y) const;

 private:
  BinaryField field_;
  BinaryElement a_, b_;
  BinaryPoint base_;
};

}  // namespace tarn::pubkey
