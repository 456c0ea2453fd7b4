/*
 * Provides Ed25519 in its plain, context and prehash variants, and turns its keys into X25519
 * keys. The struct supplies the hash, the clamping, the base multiplication and the final
 * equation, and a frame template shared with other curves is instantiated with it to sign and
 * verify. The variants differ in the domain they pass: none for plain signatures, flag 0 with a
 * context, flag 1 for prehashed messages. Signer and verifier must build the same domain, or the
 * signature does not match.
 */
#include "netlib/crypto/primitives/sha2.h"
#include "netlib/pubkey/edwards/eddsa_frame.h"
#include "netlib/pubkey/edwards/ge25519.h"
#include "netlib/pubkey/edwards/x25519.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

// The order of the base point, least significant word first. The top word is 2^60 and stands for
// 2^252, so the order is slightly above that.
constexpr FixedNumber<4> kOrder = {
    {0x5812631a5cf5d3ed, 0x14def9dea2f79cd6, 0x0000000000000000, 0x1000000000000000}};

struct Ed25519 {
  static constexpr size_t kKeyBytes = 32;
  using Scalar = EcElement<4>;

  static const EcField<4>& Order() {
    static const EcField<4> order(kOrder);
    return order;
  }

  static std::array<uint8_t, 64> Hash(std::initializer_list<ByteView> parts) {
    crypto::Sha512 sha;
    // An empty part adds nothing to the hash and may have a null pointer, so it is left out.
    for (ByteView part : parts)
      if (!part.empty()) sha.Update(part.data(), part.size());
    std::array<uint8_t, 64> hash;
    sha.Finish(hash.data());
    return hash;
  }

  static std::array<uint8_t, 64> Prehash(ByteView message) { return Hash({message}); }
  static constexpr auto Clamp = ClampCurve25519Scalar;

  static void EncodeMultipleOfBase(const FixedNumber<4>& scalar, uint8_t* out) {
    uint8_t bytes[32];
    BnToLittleEndian(scalar, bytes);
    Ge25519ToBytes(out, Ge25519ExtendedToProjective(Ge25519ScalarMultBase(bytes)));
  }

  // R = S·B - k·A. S may be above the order, but not by much: its top three bits are zero.
  static bool SatisfiesEquation(const uint8_t* public_key, const uint8_t* signature,
                                const FixedNumber<4>& k) {
    // Decoding yields the opposite of the public key's point, so the sum below subtracts k·A
    // without a separate negation. The pointers carry no lengths: 32 bytes of key and 64 of
    // signature must be readable.
    Ge25519Extended negative_a;
    // The last byte of S may be at most 0x1f, as 0x20 >> 5 is already 1. That keeps S below 2^253,
    // which is less than twice the order.
    if (signature[63] >> 5 != 0 || !Ge25519FromBytes(&negative_a, public_key)) return false;
    uint8_t k_bytes[32], r[32];
    BnToLittleEndian(k, k_bytes);
    Ge25519ToBytes(r, Ge25519DoubleScalarMultVartime(k_bytes, negative_a, signature + 32));
    // R is compared as bytes and not decoded, so only the exact encoding of the computed point
    // matches.
    return std::equal(r, std::end(r), signature);
  }
};

using Frame = EdDsaFrame<Ed25519>;

EdDsaDomain Domain(uint8_t prehashed, ByteView context) {
  return {BytesOf("SigEd25519 no Ed25519 collisions"), prehashed, context};
}

}  // namespace

int Ed25519PublicFromSeed(ByteView seed, ByteString& out) {
  return Frame::PublicFromSeed(seed, out);
}

int Ed25519Sign(ByteView message, ByteView public_key, ByteView seed, ByteString& signature) {
  return Frame::Sign(nullptr, message, public_key, seed, signature);
}

int Ed25519CtxSign(ByteView message, ByteView context, ByteView public_key, ByteView seed,
                   ByteString& signature) {
  // An empty context is an error when signing and simply false when verifying, so this variant
  // always has one.
  if (context.empty()) return EdDsaError::kContextLength;
  const EdDsaDomain domain = Domain(0, context);
  return Frame::Sign(&domain, message, public_key, seed, signature);
}

int Ed25519PhSign(ByteView message, bool prehashed, ByteView context, ByteView public_key, ByteView seed,
                  ByteString& signature) {
  // The domain's flag is 1 whether or not the caller has already hashed the message; that is what
  // the bool tells the frame.
  return Frame::PhSign(Domain(1, context), message, prehashed, public_key, seed, signature);
}

bool Ed25519Verify(ByteView message, ByteView public_key, ByteView signature) {
  return Frame::Verify(nullptr, message, public_key, signature);
}

bool Ed25519CtxVerify(ByteView message, ByteView context, ByteView public_key, ByteView signature) {
  const EdDsaDomain domain = Domain(0, context);
  return !context.empty() && Frame::Verify(&domain, message, public_key, signature);
}

bool Ed25519PhVerify(ByteView message, bool prehashed, ByteView context, ByteView public_key,
                     ByteView signature) {
  return Frame::PhVerify(Domain(1, context), message, prehashed, public_key, signature);
}

// The X25519 private key is the clamped first half of the seed's SHA-512 hash, the same scalar
// that Ed25519 multiplies the base point by. So it fits the public key that Ed25519PublicToX25519
// converts.
int Ed25519SeedToX25519(ByteView seed, ByteString& private_key) {
  auto hash = Ed25519::Hash({seed});
  Ed25519::Clamp(hash.data());
  return private_key.Assign(Fe25519::kBytes, hash.data());
}

int Ed25519PublicToX25519(ByteView public_key, ByteString& out) {
  Ge25519Extended p;  // the opposite point, which has the same y
  if (public_key.size() != Ed25519::kKeyBytes || !Ge25519FromBytes(&p, public_key.data()))
    return PubkeyError::kEcInvalidKey;
  uint8_t u[Fe25519::kBytes];
  // u = (1 + y) / (1 - y) depends on y alone, which is why the opposite point serves as well.
  Fe25519ToBytes(u, Ge25519MontgomeryU(p));
  return out.Assign(sizeof u, u);
}

}  // namespace tarn::pubkey
