/*
 * Checks multiplication on curves over binary fields against libcrypto, then the rules that tie
 * points together: addition, negation, compression and the order of the base point. On these
 * curves (x, y) has the negative (x, x + y), and addition in the field is exclusive or. The last
 * case takes the points and field elements where the general formulas have exceptions.
 */
#include "netlib/pubkey/ec/binary_curve.h"

#include <doctest/doctest.h>
#include <openssl/ec.h>
#include <openssl/obj_mac.h>

#include <vector>

#include "netlib/pubkey/libcrypto_keys.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

// The base point's multiple by libcrypto: x, then y.
std::vector<uint8_t> LibcryptoMultiple(int nid, const String& scalar, size_t length) {
  EC_GROUP* group = EC_GROUP_new_by_curve_name(nid);
  EC_POINT* point = EC_POINT_new(group);
  const Libcrypto<BIGNUM> k(BN_bin2bn(scalar.Bytes(), scalar.Length(), nullptr));
  REQUIRE(EC_POINT_mul(group, point, k.get(), nullptr, nullptr, nullptr) == 1);
  // The uncompressed form is one byte that names the form, then x and y at full field length.
  std::vector<uint8_t> encoded(1 + 2 * length);
  REQUIRE(EC_POINT_point2oct(group, point, POINT_CONVERSION_UNCOMPRESSED, encoded.data(), encoded.size(),
                             nullptr) == encoded.size());
  EC_POINT_free(point);
  EC_GROUP_free(group);
  encoded.erase(encoded.begin());
  return encoded;
}

}  // namespace

TEST_CASE("points of curves over binary fields are multiplied as libcrypto does it") {
  struct {
    int table_id, nid;
  } curves[] = {{15, NID_sect113r1}, {19, NID_sect163k1}, {26, NID_sect239k1}, {32, NID_sect571r1}};
  for (auto& c : curves) {
    CAPTURE(c.table_id);
    EcCurveParams params;
    REQUIRE(params.Load(c.table_id) == 0);
    const BinaryCurve curve(params);
    const auto length = static_cast<size_t>(params.FieldByteLength());
    // 96 random bits stay below the order of even the smallest curve here, which has 113 bits.
    const String scalar = RandomBytes(12);
    const BinaryPoint point = curve.Multiply(curve.Base(), scalar);
    std::vector<uint8_t> bytes(2 * length);
    point.x.ToBytes(bytes.data(), static_cast<int>(length));
    point.y.ToBytes(bytes.data() + length, static_cast<int>(length));
    CHECK(bytes == LibcryptoMultiple(c.nid, scalar, length));

    CHECK(curve.IsOnCurve(point));
    // Adding 1 to y changes the curve's equation by x + 1, so the new point is off the curve
    // unless x is 1.
    CHECK(!curve.IsOnCurve({point.x, point.y + BinaryElement::One()}));
    CHECK(curve.Add(point, {point.x, point.x + point.y}) == BinaryPoint::Infinity());
    BinaryElement y;
    // Each x other than 0 has two values of y, which differ by x; the bit says which of them to
    // return.
    REQUIRE(curve.DecompressY(curve.CompressBit(point), point.x, &y));
    CHECK(y == point.y);
  }
}

TEST_CASE("the edges of a binary field and its curve") {
  EcCurveParams params;
  REQUIRE(params.Load(15) == 0);
  const BinaryCurve curve(params);
  const BinaryField field(params.p);
  BinaryElement root, zero;
  // For x = 0 the equation shrinks to y^2 = b, which has a single root. That point is its own
  // negative, so doubling it gives infinity.
  REQUIRE(curve.DecompressY(false, zero, &root));
  CHECK(curve.IsOnCurve({zero, root}));
  CHECK(curve.Double({zero, root}) == BinaryPoint::Infinity());
  CHECK(curve.Multiply(curve.Base(), params.n) == BinaryPoint::Infinity());
  CHECK(field.SolveQuadratic(zero, &root));
  CHECK(field.Invert(BinaryElement::One()) == BinaryElement::One());
  CHECK(!field.SolveQuadratic(BinaryElement::One(), &root));  // its trace is 1 when the degree is odd

  const uint8_t even_degree[] = {0b1'0011};  // x^4 + x + 1
  const BinaryField small(even_degree);
  int solvable = 0;
  // A root z solves z^2 + z = value, and z + 1 solves it too. The 16 elements thus pair up onto 8
  // values, and the other 8 have no solution.
  for (Word value = 0; value < 16; ++value) {
    if (!small.SolveQuadratic({{value}}, &root)) continue;
    CHECK(small.Square(root) + root == BinaryElement{{value}});
    ++solvable;
  }
  CHECK(solvable == 8);
}
