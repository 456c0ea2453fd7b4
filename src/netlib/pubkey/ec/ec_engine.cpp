/*
 * Signs and verifies with the single key in key_, using the EdDSA functions for Ed25519 and Ed448
 * keys and a prime curve's ECDSA for others. ImportKey has to come first. Signing then passes
 * through CheckPair, which does the full key check once and remembers success in is_pair_;
 * verifying needs only the public part and skips it.
 */
#include "netlib/pubkey/ec/ec_engine.h"

#include "netlib/pubkey/dsa/signature_form.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/ecdsa_signature.h"
#include "netlib/pubkey/ec/prime_curve.h"
#include "netlib/pubkey/edwards/eddsa.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

bool SignsWithEdDsa(const EcKeyData& key) {
  return key.curve_id == EcCurveId::kEd25519 || key.curve_id == EcCurveId::kEd448;
}

}  // namespace

int EcEngine::ImportKey(const EcKeyData& key) {
  // The full check, IsValid(true), is put off until something is signed, so a key used only to
  // verify needn't pass it.
  if (EcCurveOf(key.curve_id) == nullptr || !key.IsValid(false)) return PubkeyError::kEcInvalidKey;
  key_ = key;
  // What was known of the old key's halves says nothing about the new ones.
  is_pair_ = false;
  return 0;
}

// A signature made with halves that don't belong together is worthless, and for EdDSA two of them under different
// public keys give the private one away.
int EcEngine::CheckPair() {
  // Only success is remembered; a key that fails is checked and refused again at the next signing.
  if (!is_pair_ && !key_.IsValid(true)) return PubkeyError::kEcInvalidKey;
  is_pair_ = true;
  return 0;
}

int EcEngine::CreateSignature(ByteView digest, ByteString& signature) {
  if (SignsWithEdDsa(key_)) return EdDsaSign(digest, true, {}, signature);
  if (digest.empty()) return PubkeyError::kEcNoDigest;
  // The public part isn't handed to Sign below, but CheckPair needs it to compare with the private
  // one.
  if (!key_.HasPublicKey()) return PubkeyError::kEcNoPublicKey;
  if (!key_.HasPrivateKey()) return PubkeyError::kEcNoPrivateKey;
  const EcPrimeCurve* curve = EcPrimeCurve::Of(key_.curve_id);
  if (curve == nullptr) return PubkeyError::kEcInvalidKey;
  if (int error = CheckPair()) return error;
  return curve->Sign(digest, key_.d, signature);
}

int EcEngine::VerifySignature(ByteView digest, ByteView signature, bool* valid) {
  if (SignsWithEdDsa(key_)) return EdDsaVerify(digest, signature, true, {}, valid);
  *valid = false;
  const EcPrimeCurve* curve = EcPrimeCurve::Of(key_.curve_id);
  if (curve == nullptr || !key_.HasPublicKey()) return PubkeyError::kEcInvalidKey;
  if (digest.empty()) return 0;  // anybody can make a signature of nothing
  ByteView r, s;
  // With an order of 32 bytes, a signature of 64 is split into r and s without trying DER. Other
  // lengths are tried as DER first; if that fails, 70 bytes become two halves of 35, which are
  // left to Verify to judge.
  if (IsRawSignature(signature, EcCurveOrderSize(key_.curve_id)) ||
      !DerDecodeEcdsaSignature(signature, &r, &s)) {
    r = signature.first(signature.size() / 2);
    s = signature.subspan(signature.size() / 2);
  }
  *valid = curve->Verify(digest, r, s, key_.x, key_.y);
  return 0;
}

int EcEngine::EdDsaSign(ByteView message, bool prehashed, ByteView context, ByteString& signature) {
  // Callers can come here directly, not just through CreateSignature, so the kind of key is tested
  // again.
  if (!SignsWithEdDsa(key_) || !key_.HasPrivateKey() || !key_.HasPublicKey())
    return PubkeyError::kEcInvalidKey;
  if (int error = CheckPair()) return error;
  const String &seed = key_.encoded_private_key, &public_key = key_.encoded_public_key;
  if (key_.curve_id == EcCurveId::kEd448)
    return prehashed ? Ed448PhSign(message, true, context, public_key, seed, signature)
                     : Ed448Sign(message, context, public_key, seed, signature);
  if (prehashed) return Ed25519PhSign(message, true, context, public_key, seed, signature);
  // Ed25519ctx hashes a prefix that plain Ed25519 lacks, so their signatures differ even for an
  // empty context. EdDsaVerify must choose by the same rule.
  return context.empty() ? Ed25519Sign(message, public_key, seed, signature)
                         : Ed25519CtxSign(message, context, public_key, seed, signature);
}

int EcEngine::EdDsaVerify(ByteView message, ByteView signature, bool prehashed, ByteView context,
                          bool* valid) {
  *valid = false;
  const String& public_key = key_.encoded_public_key;
  // A key on some other curve matches no branch here: *valid stays false and the result is still
  // 0.
  if (key_.curve_id == EcCurveId::kEd448)
    *valid = prehashed ? Ed448PhVerify(message, true, context, public_key, signature)
                       : Ed448Verify(message, context, public_key, signature);
  else if (key_.curve_id == EcCurveId::kEd25519 && prehashed)
    *valid = Ed25519PhVerify(message, true, context, public_key, signature);
  else if (key_.curve_id == EcCurveId::kEd25519)
    *valid = context.empty() ? Ed25519Verify(message, public_key, signature)
                             : Ed25519CtxVerify(message, context, public_key, signature);
  return 0;
}

}  // namespace tarn::pubkey
