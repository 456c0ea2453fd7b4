/*
 * Makes the own half of a TLS key exchange, takes in the peer's half and, for groups modulo a
 * prime, computes the shared secret. The state lies in DhKey: the group or curve has to be there
 * before a key is made, and x and peer_public before the secret can be computed. Powers are
 * computed here or, under the FIPS setting, by the platform.
 */
#include "netlib/pubkey/dh/dh_key.h"

#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "netlib/pubkey/cng/cng_dh.h"
#include "netlib/pubkey/dh/dh_groups.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/keys.h"

namespace tarn::pubkey {

namespace {

constexpr int kMaxPrimeBits = 10000;  // the peer may choose it

}  // namespace

int DhKey::GenerateEphemeral() {
  // The curve comes from peer_key here, whereas TlsPrepareEcdheKey takes it from own_key.
  if (is_ecdh) return EcGenerateKeyForCurve(peer_key.curve_id, own_key);
  if (p.GetBitLength() > kMaxPrimeBits) return PubkeyError::kDhGroupRefused;
  if (bits == 0) bits = p.GetBitLength();
  if (ProcessSettings::use_fips_compliant_api) return CngGenerateDhKey({p, g}, x, own_public);
  const int short_bits = DhGroupExponentBits(named_group);
  // A short exponent saves most of the steps: ffdhe2048 needs 225 bits instead of 2048. Other
  // groups use their size in whole bytes, so 1023 bits give 1016.
  const int exponent_bits = short_bits > 0 ? short_bits : bits / 8 * 8;
  if (int error = BigInteger::RandomBelow(BigInteger::PowerOfTwo(exponent_bits), x)) return error;
  return g.ModPow(x, p, own_public);
}

// Modulo a prime the value is only stored; its range is checked in DhComputeSharedSecretCng.
int DhKey::SetPeerPublic(ByteView value) {
  if (!is_ecdh) {
    peer_public = BigInteger::FromBytes(value);
    return 0;
  }
  if (HasEncodedKeys(peer_key.curve_id)) {
    bits = static_cast<int>(value.size()) * 8;
    return peer_key.encoded_public_key.Assign(static_cast<int>(value.size()), value.data());
  }
  if (int error = peer_key.SetEncodedPoint(value)) return error;
  bits = peer_key.x.Length() * 8;
  return 0;
}

int TlsPrepareEcdheKey(DhKey& exchange) {
  exchange.is_ecdh = true;
  const int curve_id = exchange.own_key.curve_id;
  if (int error = EcGenerateKeyForCurve(curve_id, exchange.own_key)) return error;
  // Counts whole bytes: P-521 has a field of 66 bytes and gives 528.
  exchange.bits = 8 * EcCurveFieldSize(curve_id);
  return 0;
}

int TlsPrepareEphemeralKey(DhKey& exchange, const DhGroupChoice& choice) {
  if (exchange.is_ecdh) return TlsPrepareEcdheKey(exchange);
  const int wanted = choice.is_number ? DhGroupBits(choice.number_or_bits) : choice.number_or_bits;
  if (choice.is_number) exchange.named_group = choice.number_or_bits;
  if (choice.is_number && wanted < 0) return Error::kRefused;
  exchange.p = choice.is_export ? DhExportPrime() : DhGroupPrime(wanted, choice.is_number);
  exchange.g = kDhGenerator;
  // Read from the prime and not from wanted, since DhGroupPrime may fall back: a request for 1000
  // bits gets the prime of 1024.
  exchange.bits = exchange.p.GetBitLength();
  return exchange.GenerateEphemeral();
}

int DhComputeSharedSecretCng(const BigInteger& peer_public, const BigInteger& x, const BigInteger& p,
                             BigInteger& z) {
  if (p.GetBitLength() > kMaxPrimeBits) return PubkeyError::kDhGroupRefused;
  // For p = 23 this refuses 0, 1, 22 and whatever is larger, and lets 2 to 21 pass.
  if (peer_public <= 1 || peer_public >= p.Sub(1)) return PubkeyError::kEcNoPublicKey;
  if (ProcessSettings::use_fips_compliant_api)
    return CngComputeDhSecret(peer_public, x, {p, kDhGenerator}, z);
  return peer_public.ModPow(x, p, z);
}

}  // namespace tarn::pubkey
