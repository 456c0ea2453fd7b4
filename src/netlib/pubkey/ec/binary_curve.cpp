/*
 * Does affine point arithmetic on a binary curve: Multiply is built from Double and Add, and Add
 * hands equal points to Double. Since adding is XOR, subtraction is addition too, and the negative
 * of (x, y) is (x, x + y).
 */
#include "netlib/pubkey/ec/binary_curve.h"

namespace tarn::pubkey {

BinaryCurve::BinaryCurve(const EcCurveParams& params)
    : field_(params.p),
      a_(BinaryElement::FromBytes(params.a)),
      b_(BinaryElement::FromBytes(params.b)),
      base_{BinaryElement::FromBytes(params.gx), BinaryElement::FromBytes(params.gy)} {}

bool BinaryCurve::IsOnCurve(const BinaryPoint& point) const {
  if (point.is_infinity) return false;
  const BinaryElement x_squared = field_.Square(point.x);
  return field_.Multiply(point.y, point.y + point.x) == field_.Multiply(x_squared, point.x + a_) + b_;
}

BinaryPoint BinaryCurve::Add(const BinaryPoint& p, const BinaryPoint& q) const {
  if (p.is_infinity) return q;
  if (q.is_infinity) return p;
  // With equal x, q is p or its negative, and the slope below would divide by zero.
  if (p.x == q.x) return p.y == q.y ? Double(p) : BinaryPoint::Infinity();
  const BinaryElement slope = field_.Divide(p.y + q.y, p.x + q.x);
  const BinaryElement x = field_.Square(slope) + slope + p.x + q.x + a_;
  return {x, field_.Multiply(slope, p.x + x) + x + p.y};
}

BinaryPoint BinaryCurve::Double(const BinaryPoint& p) const {
  // A point with x = 0 is its own negative, so doubling it gives infinity.
  if (p.is_infinity || p.x.IsZero()) return BinaryPoint::Infinity();
  const BinaryElement slope = p.x + field_.Divide(p.y, p.x);
  const BinaryElement x = field_.Square(slope) + slope + a_;
  return {x, field_.Square(p.x) + field_.Multiply(slope, x) + x};
}

BinaryPoint BinaryCurve::Multiply(const BinaryPoint& point, ByteView scalar) const {
  BinaryPoint result = BinaryPoint::Infinity();
  for (const uint8_t byte : scalar)
    for (int bit = 7; bit >= 0; --bit) {
      // For the scalar 5, binary 101, the result goes P, 2P, 4P + P. Leading zero bits just double
      // infinity.
      result = Double(result);
      if ((byte >> bit & 1) != 0) result = Add(result, point);
    }
  return result;
}

bool BinaryCurve::CompressBit(const BinaryPoint& point) const {
  return !point.x.IsZero() && field_.Divide(point.y, point.x).Bit(0);
}

bool BinaryCurve::DecompressY(bool bit, const BinaryElement& x, BinaryElement* y) const {
  // Here the equation is y * y = b, which has one root, so the bit doesn't matter.
  if (x.IsZero()) {
    *y = field_.SquareRoot(b_);
    return true;
  }
  BinaryElement z;
  // Putting y = x * z into the equation and dividing by x ^ 2 leaves z * z + z = x + a + b / x ^
  // 2.
  if (!field_.SolveQuadratic(x + a_ + field_.Divide(b_, field_.Square(x)), &z)) return false;
  if (z.Bit(0) != bit) z.FlipBit(0);
  *y = field_.Multiply(x, z);
  return true;
}

}  // namespace tarn::pubkey
