/*
 * Computes the secret shared by two keys and turns it into key bytes. Both derivation methods
 * check their input, get the raw secret from EcdhComputeSharedSecret, join the remaining inputs in
 * a fixed order and run the chosen function. The checks must come first, because
 * EcdhComputeSharedSecret picks the curve from the peer's key alone and takes it for granted that
 * the own key is on the same one.
 */
#include "netlib/pubkey/ec/ecdh.h"

#include "netlib/crypto/hash/hash_context.h"
#include "netlib/crypto/kdf/key_expansion.h"
#include "netlib/crypto/mac/hmac_context.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/ec_engine.h"
#include "netlib/pubkey/ec/prime_curve.h"
#include "netlib/pubkey/edwards/x25519.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

using crypto::LocalHash;

constexpr size_t kTlsSeedBytes = 64;
constexpr int kConcatKdfBytes = 32;

// Unknown selectors hash with SHA-1.
int EcdhKdfHashIndex(int kdf) {
  // The plain and HMAC selectors of a hash share a case, since DeriveKey decides between the two
  // forms itself. It also deals with kRaw and kTlsPrf before calling this.
  switch (kdf) {
    case EcdhKdf::kSha256:
    case EcdhKdf::kHmacSha256:
      return LocalHash::kSha256;
    case EcdhKdf::kSha384:
    case EcdhKdf::kHmacSha384:
      return LocalHash::kSha384;
    case EcdhKdf::kSha512:
    case EcdhKdf::kHmacSha512:
      return LocalHash::kSha512;
    case EcdhKdf::kMd2:
      return LocalHash::kMd2;
    case EcdhKdf::kMd4:
      return LocalHash::kMd4;
    case EcdhKdf::kMd5:
    case EcdhKdf::kHmacMd5:
      return LocalHash::kMd5;
  }
  // kHmacSha1 has no case above and gets its hash here.
  return LocalHash::kSha1;
}

int CheckKeys(const EcKeyData& own, const EcKeyData& peer) {
  if (!own.HasPrivateKey()) return PubkeyError::kEcNoPrivateKey;
  if (!peer.HasPublicKey()) return PubkeyError::kEcNoPublicKey;
  // Compares the ids that keys carry, so an Ed25519 key and an X25519 key don't match even though
  // both use kCurve25519 in the table.
  return own.curve_id == peer.curve_id ? 0 : PubkeyError::kEcCurvesDiffer;
}

// Appends without clearing, so the string must start out empty, as it does in both callers.
// Nothing is put between the parts.
int Concat(std::initializer_list<ByteView> parts, String& out) {
  for (ByteView part : parts)
    if (int error = out.AppendBytes(part.data(), static_cast<int>(part.size()))) return error;
  return 0;
}

int Assign(ByteView bytes, ByteString& out) {
  return out.Assign(static_cast<int>(bytes.size()), bytes.data());
}

int DeriveWithHash(int hash_index, ByteView message, ByteString& out) {
  crypto::HashContext hash;
  hash.Init(hash_index);
  if (int error = hash.Update(message)) return error;
  if (int error = hash.Final()) return error;
  return Assign(hash.GetDigest(), out);
}

int DeriveWithHmac(int hash_index, ByteView key, ByteView message, ByteString& out) {
  crypto::HmacContext hmac;
  if (int error = hmac.Init(hash_index, key)) return error;
  if (int error = hmac.Update(message)) return error;
  if (int error = hmac.Final()) return error;
  return Assign(hmac.GetMac(), out);
}

}  // namespace

int CheckEcdhInput(const EcKeyData& own, const EcKeyData& peer, int kdf, const EcdhKdfInput& input) {
  // Only the TLS PRF makes demands on the input; other selectors accept an empty prepend and
  // append. These tests precede those of the keys, so a wrong seed length is reported even when a
  // key is missing too.
  if (kdf == EcdhKdf::kTlsPrf && input.append.size() != kTlsSeedBytes) return PubkeyError::kEcPrfSeedLength;
  if (kdf == EcdhKdf::kTlsPrf && input.prepend.empty()) return PubkeyError::kEcPrfNoLabel;
  return CheckKeys(own, peer);
}

int CheckEcdhInput(const EcKeyData& own, const EcKeyData& peer, const ConcatKdfInput& input) {
  if (int error = CheckKeys(own, peer)) return error;
  // The two supplementary fields aren't tested, as they may be empty.
  if (input.algorithm_id.empty()) return PubkeyError::kEcNoAlgorithmId;
  if (input.party_u_info.empty()) return PubkeyError::kEcNoPartyUInfo;
  return input.party_v_info.empty() ? PubkeyError::kEcNoPartyVInfo : 0;
}

int EcdhComputeSharedSecret(const EcKeyData& own, const EcKeyData& peer, ByteString& secret) {
  if (peer.curve_id == EcCurveId::kX25519 || peer.curve_id == EcCurveId::kX448) {
    // Sized for X448, the larger of the two. For X25519 the span covers just the first 32 bytes,
    // so the secret has exactly the field's size.
    uint8_t bytes[56];
    const std::span<uint8_t> out(bytes, static_cast<size_t>(EcCurveFieldSize(peer.curve_id)));
    const auto agree = peer.curve_id == EcCurveId::kX25519 ? X25519 : X448;
    if (int error = agree(own.encoded_private_key, peer.encoded_public_key, out)) return error;
    return Assign(out, secret);
  }
  const EcPrimeCurve* curve = EcPrimeCurve::Of(peer.curve_id);
  return curve != nullptr ? curve->SharedSecret(own.d, peer.x, peer.y, secret) : PubkeyError::kEcInvalidKey;
}

int EcEngine::DeriveKey(const EcKeyData& peer, int kdf, const EcdhKdfInput& input, ByteString& out) {
  if (int error = CheckEcdhInput(key_, peer, kdf, input)) return error;
  String secret, message;
  if (int error = EcdhComputeSharedSecret(key_, peer, secret)) return error;
  // The secret goes out as it is; prepend, append and hmac_key have no effect.
  if (kdf == EcdhKdf::kRaw) return Assign(secret, out);
  if (kdf == EcdhKdf::kTlsPrf) {
    // For the PRF the secret is the key, and the message is the label followed by the seed. In the
    // hash forms below, the secret is part of the message itself, between prepend and append.
    if (int error = Concat({input.prepend, input.append}, message)) return error;
    return crypto::Tls10Prf(secret, message, kTlsSecretBytes, out);
  }
  if (int error = Concat({input.prepend, secret, input.append}, message)) return error;
  const int hash_index = EcdhKdfHashIndex(kdf);
  // Relies on the HMAC selectors having consecutive values from kHmacSha1 to kHmacMd5. One added
  // outside that range would run as a plain hash and ignore hmac_key.
  const bool is_hmac = kdf >= EcdhKdf::kHmacSha1 && kdf <= EcdhKdf::kHmacMd5;
  return is_hmac ? DeriveWithHmac(hash_index, input.hmac_key, message, out)
                 : DeriveWithHash(hash_index, message, out);
}

int EcEngine::DeriveKeyConcat(const EcKeyData& peer, const char* hash_name, const ConcatKdfInput& input,
                              ByteString& out) {
  if (int error = CheckEcdhInput(key_, peer, input)) return error;
  String secret, info;
  if (int error = EcdhComputeSharedSecret(key_, peer, secret)) return error;
  // The other side must join the same fields in the same order to get the same key. No lengths are
  // added here, so a field that needs one must bring it along.
  if (int error = Concat({input.algorithm_id, input.party_u_info, input.party_v_info, input.supp_pub_info,
                          input.supp_priv_info},
                         info))
    return error;
  // Null and an empty name both select SHA256. The length asked for is kConcatKdfBytes whichever
  // hash is named.
  const bool is_named = hash_name != nullptr && *hash_name != '\0';
  return crypto::HashConcatKdf(secret, is_named ? hash_name : "SHA256", kConcatKdfBytes, info, out);
}

}  // namespace tarn::pubkey
