/*
 * Provides Ed448 and its prehash variant, and turns its keys into X448 keys. The struct plugs
 * SHAKE256, the clamping, the base multiplication and the final equation into the shared signature
 * frame. Unlike plain Ed25519, each signature here is made under a domain, even when the context
 * is empty, so sign and verify both pass one with flag 0 or 1.
 */
#include "netlib/crypto/primitives/keccak.h"
#include "netlib/pubkey/edwards/ed448_point.h"
#include "netlib/pubkey/edwards/eddsa_frame.h"
#include "netlib/pubkey/edwards/x25519.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

struct Ed448 {
  // 57 bytes, one more than a field element, since the sign of x does not fit beside the 448 bits
  // of y. A scalar is written at this length too, with its last byte zero.
  static constexpr size_t kKeyBytes = Ed448Point::kBytes;
  using Scalar = EcElement<7>;

  static const EcField<7>& Order() { return Ed448Order(); }

  template <size_t kLength>
  static std::array<uint8_t, kLength> Shake(std::initializer_list<ByteView> parts) {
    crypto::Shake256 shake;
    for (ByteView part : parts) shake.Update(part.data(), part.size());
    std::array<uint8_t, kLength> hash;
    shake.Squeeze(hash.data(), kLength);
    return hash;
  }

  // 114 bytes: the first half becomes the secret scalar, the second goes into the nonce.
  static auto Hash(std::initializer_list<ByteView> parts) { return Shake<2 * kKeyBytes>(parts); }
  static auto Prehash(ByteView message) { return Shake<kPrehashBytes>({message}); }

  // The shared helper clamps the 56 bytes of an X448 scalar, so the 57th has to be cleared
  // separately.
  static void Clamp(uint8_t* scalar) {
    ClampCurve448Scalar(scalar);
    scalar[Fe448::kBytes] = 0;
  }

  static void EncodeMultipleOfBase(const Sc448& scalar, uint8_t* out) {
    Ed448PointToBytes(out, Ed448ScalarMultBase(scalar));
  }

  // 4·S·B = 4·(R + k·A), for an S below the order.
  static bool SatisfiesEquation(const uint8_t* public_key, const uint8_t* signature, const Sc448& k) {
    Ed448Point a, r;
    // R is decoded here, because the equation is checked on points and not on bytes. An R that is
    // no valid encoding therefore fails at once.
    if (!Ed448PointFromBytes(&a, public_key) || !Ed448PointFromBytes(&r, signature)) return false;
    const uint8_t* s_bytes = signature + kKeyBytes;
    Sc448 s;
    BnFromLittleEndian(s_bytes, &s);
    // The number is read from the first 56 bytes, so the 57th must be checked on its own. With the
    // bound, S plus the order is no second valid signature.
    if (s_bytes[Fe448::kBytes] != 0 || !BnLess(s, Order().Modulus())) return false;
    // S·B - k·A - R, which is neutral for an exact match.
    const Ed448Point left = Ed448Add(Ed448DoubleScalarMultVartime(k, Ed448Neg(a), s), Ed448Neg(r));
    // Two doublings multiply by 4, the cofactor. A difference of small order vanishes, so it does
    // not make a signature fail.
    return Ed448PointEqual(Ed448Double(Ed448Double(left)), kEd448Neutral);
  }
};

using Frame = EdDsaFrame<Ed448>;

EdDsaDomain Domain(uint8_t prehashed, ByteView context) {
  return {BytesOf("SigEd448"), prehashed, context};
}

}  // namespace

int Ed448PublicFromSeed(ByteView seed, ByteString& out) {
  return Frame::PublicFromSeed(seed, out);
}

int Ed448Sign(ByteView message, ByteView context, ByteView public_key, ByteView seed, ByteString& signature) {
  const EdDsaDomain domain = Domain(0, context);
  return Frame::Sign(&domain, message, public_key, seed, signature);
}

int Ed448PhSign(ByteView message, bool prehashed, ByteView context, ByteView public_key, ByteView seed,
                ByteString& signature) {
  return Frame::PhSign(Domain(1, context), message, prehashed, public_key, seed, signature);
}

bool Ed448Verify(ByteView message, ByteView context, ByteView public_key, ByteView signature) {
  const EdDsaDomain domain = Domain(0, context);
  return Frame::Verify(&domain, message, public_key, signature);
}

bool Ed448PhVerify(ByteView message, bool prehashed, ByteView context, ByteView public_key,
                   ByteView signature) {
  return Frame::PhVerify(Domain(1, context), message, prehashed, public_key, signature);
}

// Of the 114 bytes of hash, the first 56 are the X448 key. The 57th, which Clamp clears, is not
// copied.
int Ed448SeedToX448(ByteView seed, ByteString& private_key) {
  auto hash = Ed448::Hash({seed});
  Ed448::Clamp(hash.data());
  return private_key.Assign(Fe448::kBytes, hash.data());
}

int Ed448PublicToX448(ByteView public_key, ByteString& out) {
  Ed448Point p;
  if (public_key.size() != Ed448::kKeyBytes || !Ed448PointFromBytes(&p, public_key.data()))
    return PubkeyError::kEcInvalidKey;
  uint8_t u[Fe448::kBytes];
  // A point and its opposite have the same u, so the sign bit in the Ed448 key has no influence on
  // the result.
  Fe448ToBytes(u, Ed448MontgomeryU(p));
  return out.Assign(sizeof u, u);
}

}  // namespace tarn::pubkey
