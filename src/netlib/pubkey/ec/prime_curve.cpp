/*
 * Implements ECDSA, Diffie-Hellman, key generation and point decompression on short Weierstrass
 * curves, with one class template instantiated per width in 64-bit words. Input bytes become
 * numbers, are checked against the prime or the order, and are then mapped into one of two fields:
 * field_ for coordinates, order_ for scalars. Both fields share one element type, so the compiler
 * does not catch an element used in the wrong one. Points stay projective through all group
 * operations and are divided by z when an affine coordinate is needed. A curve object is built on
 * the first request for its id and is only read after that.
 */
#include "netlib/pubkey/ec/prime_curve.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

#include "netlib/crypto/random/random_generator.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/points.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

template <int N>
class PrimeCurve final : public EcPrimeCurve {
 public:
  // Members are initialised in the order of their declaration, and later ones use earlier ones.
  // group_ keeps a reference to field_, so an object must stay where it was built. The extra
  // window leaves at least one zero bit above the order's top bit, so the last signed digit is
  // never negative and no carry is lost: 256 bits give 256 / 5 + 1 = 52 windows, which cover 260
  // bits.
  explicit PrimeCurve(const EcCurveParams& params)
      : field_bytes_(params.FieldByteLength()),
        order_bits_(BytesBitLength(params.n)),
        windows_(order_bits_ / EcGroup<N>::kWindowBits + 1),
        field_(NumberOf(params.p)),
        order_(NumberOf(params.n)),
        a_(field_.FromNumber(NumberOf(params.a))),
        b_(field_.FromNumber(NumberOf(params.b))),
        group_(field_, a_, b_) {
    Point p = {field_.FromNumber(NumberOf(params.gx)), field_.FromNumber(NumberOf(params.gy)), field_.One()};
    // One row serves two neighbouring windows, rounded up: 52 windows need 26 rows, 105 windows
    // need 53.
    base_.resize(static_cast<size_t>(windows_ + 1) / 2);
    for (Multiples& row : base_) {
      row = group_.MultiplesOf(p);
      // Each call multiplies by 32, so p moves on by 1024, which is two windows.
      p = group_.NextWindow(group_.NextWindow(p));
    }
  }

  bool IsOnCurve(ByteView x, ByteView y) const override {
    Point p;
    return PointFromBytes(x, y, &p);
  }

  // Stricter than the operations themselves: n + 5 is refused here, while Sign and SharedSecret
  // reduce it and work with 5.
  bool IsPrivateValue(ByteView d) const override {
    Number scalar;
    return ScalarFromBytes(d, &scalar);
  }

  bool DecompressY(bool odd, ByteView x, String& y) const override {
    Number number;
    Element root;
    // An x at or above the prime would be reduced by the field and so become a second spelling of
    // another x.
    if (!BnFromBytes(x, &number) || !BnLess(number, field_.Modulus())) return false;
    if (!field_.Sqrt(RightSide(field_.FromNumber(number)), &root)) return false;
    // The two roots are y and p - y. As p is odd, one of them is even and the other odd, so
    // negating switches the parity.
    if ((field_.ToNumber(root).words[0] & 1) != odd) root = field_.Neg(root);
    return ToBytes(field_.ToNumber(root), field_bytes_, y) == 0;
  }

  int PublicFromPrivate(ByteView d, String& x, String& y) const override {
    Number scalar;
    if (!SecretFromBytes(d, &scalar)) return PubkeyError::kEcInvalidKey;
    return PointToBytes(MultiplyBase(scalar), x, y);
  }

  // The scalar lies between 1 and n - 1, so the public point is not at infinity. d is written at
  // the full length of the order, leading zeros included.
  int GenerateKey(String& d, String& x, String& y) const override {
    Number scalar;
    if (int error = DrawScalar(&scalar)) return error;
    if (int error = ToBytes(scalar, OrderBytes(), d)) return error;
    return PointToBytes(MultiplyBase(scalar), x, y);
  }

  int Sign(ByteView digest, ByteView d, ByteString& signature) const override {
    Number secret;
    if (!SecretFromBytes(d, &secret)) return PubkeyError::kEcInvalidKey;
    Element r = {}, s = {};
    // Both start at zero so that the loop runs at least once. A zero r or s would be refused by
    // Verify, so another k is drawn in that case.
    while (r == Element{} || s == Element{}) {
      Number k;
      if (int error = DrawScalar(&k)) return error;
      r = XModuloOrder(MultiplyBase(k));
      const Element product = order_.Mul(r, order_.FromNumber(secret));
      // s = (e + r·d) / k modulo the order, where e is the digest's number. Each round needs its
      // own k: two signatures that share one can be solved for d.
      s = order_.Mul(order_.Inverse(order_.FromNumber(k)), order_.Add(ScalarFromDigest(digest), product));
    }
    // Both halves are padded to the same length, so that a reader can split them in the middle. An
    // order of 521 bits gives 2 · 66 = 132 bytes.
    if (int error = signature.SetLength(2 * OrderBytes())) return error;
    BnToBytes(order_.ToNumber(r), signature.Bytes(), OrderBytes());
    BnToBytes(order_.ToNumber(s), signature.Bytes() + OrderBytes(), OrderBytes());
    return 0;
  }

  bool Verify(ByteView digest, ByteView r_bytes, ByteView s_bytes, ByteView x, ByteView y) const override {
    Number r, s;
    Point q;
    if (!ScalarFromBytes(r_bytes, &r) || !ScalarFromBytes(s_bytes, &s) || !PointFromBytes(x, y, &q))
      return false;
    // The range check above has excluded zero, which has no inverse. With u1 = e / s and u2 = r /
    // s, the sum u1·G + u2·Q is k·G again for a genuine signature.
    const Element w = order_.Inverse(order_.FromNumber(s));
    const Number u1 = order_.ToNumber(order_.Mul(ScalarFromDigest(digest), w));
    const Number u2 = order_.ToNumber(order_.Mul(order_.FromNumber(r), w));
    const Point sum = group_.Add(MultiplyBase(u1), group_.Multiply(u2, windows_, q));
    // Infinity has no x and must be ruled out first. The x of the sum can exceed the order, so it
    // is reduced before it is compared with r.
    return !IsInfinity(sum) && XModuloOrder(sum) == order_.FromNumber(r);
  }

  int SharedSecret(ByteView d, ByteView x, ByteView y, ByteString& secret) const override {
    Number scalar;
    Point peer;
    if (!SecretFromBytes(d, &scalar)) return PubkeyError::kEcInvalidKey;
    // The equation has to hold before the private scalar is used: a point off the curve may have a
    // small order, and the product would then depend on just the scalar's remainder modulo that
    // order.
    if (!PointFromBytes(x, y, &peer)) return PubkeyError::kEcNoPublicKey;
    return ToBytes(AffineX(group_.Multiply(scalar, windows_, peer)), field_bytes_, secret);
  }

 private:
  using Number = FixedNumber<N>;
  using Element = EcElement<N>;
  using Point = EcPoint<N>;
  using Multiples = typename EcGroup<N>::Multiples;

  static Number NumberOf(const String& bytes) {
    Number number;
    return BnFromBytes(bytes, &number) ? number : Number{};  // ours always fit
  }

  static int ToBytes(const Number& number, int length, ByteString& out) {
    if (int error = out.SetLength(length)) return error;
    BnToBytes(number, out.Bytes(), length);
    return 0;
  }

  int OrderBytes() const { return (order_bits_ + 7) / 8; }

  // x³ + a·x + b, computed as (x² + a)·x + b to save a multiplication.
  Element RightSide(const Element& x) const {
    return field_.Add(field_.Mul(field_.Add(field_.Square(x), a_), x), b_);
  }

  // The point is stored before the equation is checked, so *out means nothing after false.
  bool PointFromBytes(ByteView x_bytes, ByteView y_bytes, Point* out) const {
    Number x, y;
    if (!BnFromBytes(x_bytes, &x) || !BnFromBytes(y_bytes, &y)) return false;
    if (!BnLess(x, field_.Modulus()) || !BnLess(y, field_.Modulus())) return false;
    *out = {field_.FromNumber(x), field_.FromNumber(y), field_.One()};
    return field_.Square(out->y) == RightSide(out->x);
  }

  static bool IsInfinity(const Point& p) { return p.z == Element{}; }

  // p must not be at infinity, where z has no inverse. Callers pass multiples of the base point by
  // 1 to n - 1. One inversion serves both coordinates.
  int PointToBytes(const Point& p, String& x, String& y) const {
    const Element inverse = field_.Inverse(p.z);
    if (int error = ToBytes(field_.ToNumber(field_.Mul(p.x, inverse)), field_bytes_, x)) return error;
    return ToBytes(field_.ToNumber(field_.Mul(p.y, inverse)), field_bytes_, y);
  }

  Number AffineX(const Point& p) const { return field_.ToNumber(field_.Mul(p.x, field_.Inverse(p.z))); }
  Element XModuloOrder(const Point& p) const { return order_.FromNumber(AffineX(p)); }

  // Adds up the odd windows, multiplies that sum by 32 once, then adds the even windows, so a
  // whole product takes five doublings. Windows 2 and 3 both read row 1, the multiples of 1024·G:
  // window 2 needs 32² = 1024 as it is, and window 3 gets its 32³ from the multiplication in
  // between. The number of steps depends on windows_ alone, not on the scalar.
  Point MultiplyBase(const Number& scalar) const {
    const auto add_every_second = [&](Point sum, int first) {
      for (int i = first; i < windows_; i += 2) sum = group_.Add(sum, group_.Select(base_[i / 2], scalar, i));
      return sum;
    };
    return add_every_second(group_.NextWindow(add_every_second(group_.Infinity(), 1)), 0);
  }

  // True for 1 to n - 1, which is all that a signature may hold.
  bool ScalarFromBytes(ByteView bytes, Number* out) const {
    return BnFromBytes(bytes, out) && !BnIsZero(*out) && BnLess(*out, order_.Modulus());
  }

  // A private value, which may come from a file and be above the order. False for a multiple of it.
  bool SecretFromBytes(ByteView bytes, Number* out) const {
    if (!BnFromBytes(bytes, out)) return false;
    *out = order_.ToNumber(order_.FromNumber(*out));
    return !BnIsZero(*out);
  }

  // Evenly from 1 to n - 1: some leaning, over many signatures, would give the private key away.
  int DrawScalar(Number* out) const {
    uint8_t bytes[Number::kBytes];
    const ByteView drawn(bytes, static_cast<size_t>(OrderBytes()));
    do {
      if (int error = crypto::RandomGenerator::Process().GetBytes(bytes, drawn.size())) return error;
      // Clears the bits above the order's length: for 521 bits in 66 bytes the shift is 7 and one
      // bit of the first byte remains. At least about half of the draws then fall below the order.
      // The others are drawn again, since reducing them would favour small values.
      bytes[0] &= 0xff >> (8 * OrderBytes() - order_bits_);
    } while (!ScalarFromBytes(drawn, out));
    return 0;
  }

  // Keeps as many leading bits as the order has. With an order of 161 bits, a digest of 32 bytes
  // is cut to 21, which is 168 bits, and shifted right by 7. A digest shorter than the order is
  // taken whole. The result may still exceed the order, and FromNumber reduces it.
  Element ScalarFromDigest(ByteView digest) const {
    digest = digest.first(std::min(digest.size(), static_cast<size_t>(OrderBytes())));
    Number number;
    if (!BnFromBytes(digest, &number)) return {};  // it is cut to fit
    BnShiftRight(&number, std::max(static_cast<int>(digest.size()) * 8 - order_bits_, 0));
    return order_.FromNumber(number);
  }

  int field_bytes_;
  int order_bits_;
  int windows_;  // in a scalar below the order
  EcField<N> field_, order_;
  Element a_, b_;
  EcGroup<N> group_;
  std::vector<Multiples> base_;  // row i holds 0 to 16 times 1024^i · G
};

std::unique_ptr<const EcPrimeCurve> MakeCurve(const EcCurveParams& params) {
  // The order can be a bit longer than the prime, so the longer of the two sets the width: 161
  // bits round up to 3 words, 521 bits to 9. A width without a case, such as 7 words for 385 to
  // 448 bits, gives null.
  switch ((std::max(BytesBitLength(params.p), BytesBitLength(params.n)) + 63) / 64) {
    case 3:
      return std::make_unique<PrimeCurve<3>>(params);
    case 4:
      return std::make_unique<PrimeCurve<4>>(params);
    case 5:
      return std::make_unique<PrimeCurve<5>>(params);
    case 6:
      return std::make_unique<PrimeCurve<6>>(params);
    case 8:
      return std::make_unique<PrimeCurve<8>>(params);
    case 9:
      return std::make_unique<PrimeCurve<9>>(params);
  }
  return nullptr;
}

}  // namespace

const EcPrimeCurve* EcPrimeCurve::Of(int curve_id) {
  struct Slot {
    std::once_flag made;
    std::unique_ptr<const EcPrimeCurve> curve;
  };
  // Never destroyed: other threads may still use a key while the process ends.
  static Slot* const slots = new Slot[EcCurveId::kCount];
  if (curve_id < 0 || curve_id >= EcCurveId::kCount || HasEncodedKeys(curve_id)) return nullptr;
  Slot& slot = slots[curve_id];
  // Each slot has its own flag, so threads that want the same curve wait for one construction,
  // while different curves do not hold each other up. A null from MakeCurve is kept as well and
  // not tried again.
  std::call_once(slot.made, [&] { slot.curve = MakeCurve(*EcCurveOf(curve_id)); });
  return slot.curve.get();
}

}  // namespace tarn::pubkey
