// What Ed25519 and Ed448 have in common (RFC 8032, 5.1.5 to 5.1.7 and 5.2.5 to 5.2.7). A curve gives:
//
//   kKeyBytes                      of a seed, a public key and each half of a signature
//   Order()                        numbers modulo the order of the base point
//   Hash(parts)                    2 · kKeyBytes bytes
//   Prehash(message)               64 bytes
//   Clamp(scalar)                  the secret scalar out of the first half of the seed's hash
//   EncodeMultipleOfBase(s, out)   the point s · B
//   SatisfiesEquation(public_key, signature, k)
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>

#include "netlib/pubkey/ec/field.h"
#include "netlib/pubkey/edwards/eddsa.h"

namespace tarn::pubkey {

constexpr size_t kPrehashBytes = 64;
// The length is hashed as a single byte, which can't hold more.
constexpr size_t kMaxContextBytes = 255;

// What is hashed before everything else, so that a signature made in one form fits no other.
struct EdDsaDomain {
  ByteView name;
  // Hashed as it stands. It is apart from the `prehashed` argument below, which only tells whether
  // the caller has done the hashing.
  uint8_t prehashed;
  ByteView context;
};

// Holds the steps that don't depend on the curve; there is no state, only static functions. A null
// domain means the form that hashes nothing ahead of the message parts.
template <typename Curve>
class EdDsaFrame {
 public:
  static int PublicFromSeed(ByteView seed, ByteString& out) {
    if (seed.size() != kKeyBytes) return EdDsaError::kKeyLength;
    Half public_key;
    // Reducing the clamped scalar modulo the order doesn't change the point, because the base
    // point has that order.
    Curve::EncodeMultipleOfBase(Order().ToNumber(SecretOf(seed).scalar), public_key.data());
    return out.Assign(static_cast<int>(kKeyBytes), public_key.data());
  }

  // Makes R = r·B and s = r + k·a, with a the secret scalar. With r = 5, k = 3 and a = 4, s is 17,
  // and 17·B = 5·B + 3·(4·B) is what a verifier can test from R and the public key.
  static int Sign(const EdDsaDomain* domain, ByteView message, ByteView public_key, ByteView seed,
                  ByteString& signature) {
    if (int error = CheckLengths(public_key, seed, domain)) return error;
    const Secret secret = SecretOf(seed);
    // No random numbers: r comes from the secret prefix and the message. It must stay as secret as
    // the seed, since s = r + k·a yields a to whoever knows r.
    const Scalar r = HashToScalar(domain, {secret.prefix, message});
    // Zeroed, as a number may be shorter than its half: the seven words of Sc448 make 56 bytes, a
    // half for Ed448 has 57.
    std::array<uint8_t, 2 * kKeyBytes> bytes = {};
    Curve::EncodeMultipleOfBase(Order().ToNumber(r), bytes.data());
    // A view into bytes, so R has to be written before k is hashed.
    const ByteView encoded_r(bytes.data(), kKeyBytes);
    const Scalar k = HashToScalar(domain, {encoded_r, public_key, message});
    const Scalar s = Order().Add(r, Order().Mul(k, secret.scalar));
    BnToLittleEndian(Order().ToNumber(s), bytes.data() + kKeyBytes);
    return signature.Assign(static_cast<int>(bytes.size()), bytes.data());
  }

  static int PhSign(const EdDsaDomain& domain, ByteView message, bool prehashed, ByteView public_key,
                    ByteView seed, ByteString& signature) {
    // Sign checks this again; here it spares hashing a long message in vain.
    if (int error = CheckLengths(public_key, seed, &domain)) return error;
    if (!prehashed) return Sign(&domain, Curve::Prehash(message), public_key, seed, signature);
    if (message.size() != kPrehashBytes) return EdDsaError::kPrehashLength;
    return Sign(&domain, message, public_key, seed, signature);
  }

  static bool Verify(const EdDsaDomain* domain, ByteView message, ByteView public_key, ByteView signature) {
    // There is no seed, so the public key stands in for it in the length check.
    if (signature.size() != 2 * kKeyBytes || CheckLengths(public_key, public_key, domain) != 0) return false;
    const Scalar k = HashToScalar(domain, {signature.first(kKeyBytes), public_key, message});
    // The signature goes on as raw bytes: decoding R and s is up to the curve.
    return Curve::SatisfiesEquation(public_key.data(), signature.data(), Order().ToNumber(k));
  }

  static bool PhVerify(const EdDsaDomain& domain, ByteView message, bool prehashed, ByteView public_key,
                       ByteView signature) {
    if (!prehashed) return Verify(&domain, Curve::Prehash(message), public_key, signature);
    return message.size() == kPrehashBytes && Verify(&domain, message, public_key, signature);
  }

 private:
  static constexpr size_t kKeyBytes = Curve::kKeyBytes;
  using Half = std::array<uint8_t, kKeyBytes>;
  using Scalar = typename Curve::Scalar;

  struct Secret {
    Scalar scalar;
    Half prefix;
  };

  static const auto& Order() { return Curve::Order(); }

  static Secret SecretOf(ByteView seed) {
    auto hash = Curve::Hash({seed});
    // Clamping works on the bytes, so it comes before the reduction. The second half isn't touched
    // and becomes the prefix.
    Curve::Clamp(hash.data());
    Secret secret;
    secret.scalar = Order().FromLittleEndian(ByteView(hash).first(kKeyBytes));
    std::copy(hash.begin() + kKeyBytes, hash.end(), secret.prefix.begin());
    return secret;
  }

  // Sign gives only two parts for r; the third is then a default view.
  static Scalar HashToScalar(const EdDsaDomain* domain, const std::array<ByteView, 3>& parts) {
    if (domain == nullptr) return Order().FromLittleEndian(Curve::Hash({parts[0], parts[1], parts[2]}));
    // CheckLengths must have passed: a context of 300 bytes would be hashed with length 44. The
    // length keeps context and message apart, so "ab" with "c" differs from "a" with "bc".
    const uint8_t flags[] = {domain->prehashed, static_cast<uint8_t>(domain->context.size())};
    return Order().FromLittleEndian(
        Curve::Hash({domain->name, flags, domain->context, parts[0], parts[1], parts[2]}));
  }

  static int CheckLengths(ByteView public_key, ByteView seed, const EdDsaDomain* domain) {
    if (public_key.size() != kKeyBytes || seed.size() != kKeyBytes) return EdDsaError::kKeyLength;
    if (domain != nullptr && domain->context.size() > kMaxContextBytes) return EdDsaError::kContextLength;
    return 0;
  }
};

}  // namespace tarn::pubkey
