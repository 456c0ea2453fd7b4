/*
 * Derives key pairs from a seed, signs, and verifies by recomputing R. The seed is hashed to the
 * private scalar, and the public key is the compressed multiple of the base point. Signing hashes
 * a nonce from seed and message, then a challenge from public key, R and message; the verifier
 * must hash those three in the same order to reach the same challenge. Scalars are computed modulo
 * the order of the base point, points through a compressed form that both sides share.
 */
#include "netlib/pubkey/edwards/curve448_schnorr.h"

#include <algorithm>
#include <array>
#include <initializer_list>

#include "netlib/crypto/primitives/sha2.h"
#include "netlib/pubkey/edwards/ed448_point.h"

namespace tarn::pubkey {

namespace {

constexpr size_t kLength = Fe448::kBytes;  // of a scalar and of a point
constexpr size_t kSeedLength = 32;

using Scalar = EcElement<7>;

// The curve's d is -39081. With its opposite at hand, 1 - d is kMinusD + 1 = 39082 and -4·d is 4 ·
// kMinusD = 156324, both small positive factors.
constexpr uint32_t kMinusD = 39081;

Fe448 InvSqrtMinusD() {
  static const Fe448 root = Fe448InvSqrt(Fe448{{kMinusD}});
  return root;
}

// v / √v = √v, so one multiplication replaces a second root. The inverse root itself is computed
// once, on first use.
Fe448 SqrtMinusD() {
  return Fe448MulSmall(InvSqrtMinusD(), kMinusD);
}

// The prime is odd, so of a and -a, unless they are zero, exactly one is even. Taking that one
// makes the result independent of which root was found.
Fe448 Absolute(const Fe448& a) {
  return Fe448LowBit(a) ? Fe448Neg(a) : a;
}

// RFC 9496, 5.3.2
void Ed448TwistedCompress(uint8_t* out, const Ed448Point& p) {
  const Fe448 u1 = Fe448Mul(Fe448Add(p.x, p.t), Fe448Sub(p.x, p.t));
  const Fe448 inverse_root = Fe448InvSqrt(Fe448Mul(Fe448MulSmall(u1, kMinusD + 1), Fe448Square(p.x)));
  const Fe448 ratio = Absolute(Fe448Mul(Fe448Mul(inverse_root, u1), SqrtMinusD()));
  const Fe448 u2 = Fe448Sub(Fe448Mul(Fe448Mul(InvSqrtMinusD(), ratio), p.z), p.t);
  const Fe448 s = Fe448Mul(Fe448Mul(Fe448MulSmall(inverse_root, kMinusD + 1), p.x), u2);
  Fe448ToBytes(out, Absolute(s));
}

// RFC 9496, 5.3.1
bool Ed448TwistedDecompress(Ed448Point* out, const uint8_t* bytes) {
  Fe448 s;
  // Compressing writes the even one of s and -s, so an odd s is refused and the two cannot both
  // stand for a point.
  if (!Fe448FromBytes(&s, bytes) || Fe448LowBit(s)) return false;
  const Fe448 ss = Fe448Square(s);
  const Fe448 u1 = Fe448Add(kFe448One, ss);
  const Fe448 u1_squared = Fe448Square(u1);
  const Fe448 u2 = Fe448Add(u1_squared, Fe448MulSmall(ss, 4 * kMinusD));
  const Fe448 product = Fe448Mul(u2, u1_squared);
  const Fe448 inverse_root = Fe448InvSqrt(product);
  // The root is only a candidate until this holds: it fails when the product is no square, and
  // also when it is zero. No point belongs to such an s.
  if (!Fe448Equal(Fe448Mul(product, Fe448Square(inverse_root)), kFe448One)) return false;
  const Fe448 root_u1 = Fe448Mul(inverse_root, u1);
  const Fe448 u3 = Absolute(Fe448Mul(Fe448Mul(Fe448Add(s, s), root_u1), SqrtMinusD()));
  const Fe448 x = Fe448Mul(Fe448Mul(Fe448Mul(u3, inverse_root), u2), InvSqrtMinusD());
  const Fe448 y = Fe448Mul(Fe448Sub(kFe448One, ss), root_u1);
  *out = {x, y, kFe448One, Fe448Mul(x, y)};
  return true;
}

// The parts are joined without their lengths. That stays unambiguous because in each call the
// message is the only part of variable length. Reducing 512 bits modulo an order of 446 bits
// leaves hardly any bias.
Scalar HashToScalar(std::initializer_list<ByteView> parts) {
  crypto::Sha512 sha;
  for (ByteView part : parts)
    if (!part.empty()) sha.Update(part.data(), part.size());
  std::array<uint8_t, 64> hash;
  sha.Finish(hash.data());
  return Ed448Order().FromLittleEndian(hash);
}

// Reads a full scalar whatever the view's size, so callers check lengths first. Without the bound,
// s plus the order would pass as a second signature for the same message.
bool ScalarFromBytes(ByteView bytes, Sc448* out) {
  BnFromLittleEndian(bytes.data(), out);
  return BnLess(*out, Ed448Order().Modulus());
}

}  // namespace

int Curve448SchnorrDeriveKey(ByteView seed, ByteString& private_key) {
  if (seed.size() != kSeedLength) return SchnorrError::kSeedLength;
  const Sc448 a = Ed448Order().ToNumber(HashToScalar({BytesOf("derivepk"), seed}));
  std::array<uint8_t, 2 * kLength + kSeedLength> key;
  BnToLittleEndian(a, key.data());
  Ed448TwistedCompress(key.data() + kLength, Ed448ScalarMultBase(a));
  std::copy(seed.begin(), seed.end(), key.begin() + 2 * kLength);
  return private_key.Assign(static_cast<int>(key.size()), key.data());
}

// R = 2·k·B and s = 2·(k - c·a), so that R = s·B + c·2·A.
int Curve448SchnorrSign(ByteView message, ByteView private_key, ByteString& signature) {
  if (private_key.size() != 2 * kLength + kSeedLength) return SchnorrError::kKeyLength;
  const ByteView public_key = private_key.subspan(kLength, kLength), seed = private_key.last(kSeedLength);
  Sc448 a;
  if (!ScalarFromBytes(private_key, &a)) return SchnorrError::kKeyScalar;
  const EcField<7>& order = Ed448Order();
  // The nonce follows from the seed and the message, so signing again gives the same signature.
  // Different messages must not share a nonce: the difference of their two s values would reveal
  // the scalar.
  const Scalar k = HashToScalar({BytesOf("signonce"), seed, message, seed});
  std::array<uint8_t, 2 * kLength> bytes;
  Ed448TwistedCompress(bytes.data(), Ed448Double(Ed448ScalarMultBase(order.ToNumber(k))));
  // R must already be in the buffer here, as it is part of what is hashed.
  const Scalar c = HashToScalar({public_key, ByteView(bytes).first(kLength), message});
  const Scalar half = order.Sub(k, order.Mul(c, order.FromNumber(a)));
  BnToLittleEndian(order.ToNumber(order.Add(half, half)), bytes.data() + kLength);
  return signature.Assign(static_cast<int>(bytes.size()), bytes.data());
}

bool Curve448SchnorrVerify(ByteView message, ByteView public_key, ByteView signature) {
  Sc448 s;
  Ed448Point a;
  if (public_key.size() != kLength || signature.size() < 2 * kLength) return false;
  if (!ScalarFromBytes(signature.subspan(kLength), &s) || !Ed448TwistedDecompress(&a, public_key.data()))
    return false;
  const ByteView r = signature.first(kLength);
  const Sc448 c = Ed448Order().ToNumber(HashToScalar({public_key, r, message}));
  std::array<uint8_t, kLength> expected;
  // c·(2·A) + s·B with s = 2·(k - c·a) comes to 2·k·B, which is R. All inputs are public, so the
  // running time may depend on them. R is compared as bytes and never decompressed.
  Ed448TwistedCompress(expected.data(), Ed448DoubleScalarMultVartime(c, Ed448Double(a), s));
  return std::ranges::equal(expected, r);
}

}  // namespace tarn::pubkey
