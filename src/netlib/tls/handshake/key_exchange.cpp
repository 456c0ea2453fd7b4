/*
 * Makes, encodes and combines ephemeral keys for finite-field and elliptic-curve groups, with
 * is_ecdh choosing the branch. TlsMakeKeyShare prepares the key, TlsPublicValue writes its public
 * half, TlsSetPeerPublic takes the other side's, and TlsSharedSecret needs both.
 */
#include "netlib/tls/handshake/key_exchange.h"

#include "netlib/pubkey/ec/ecdh.h"
#include "netlib/pubkey/errors.h"
#include "netlib/tls/base/names.h"

namespace tarn::tls {

int TlsMakeKeyShare(int group, pubkey::DhKey& share) {
  share.Reset();
  share.named_group = group;
  share.is_ecdh = TlsIsEcGroup(group);
  // The peer's curve is set along with the own one, since TlsSetPeerPublic looks at it to tell
  // which encoding to expect.
  if (share.is_ecdh) share.own_key.curve_id = share.peer_key.curve_id = TlsGroupCurveIndex(group);
  return pubkey::TlsPrepareEphemeralKey(share, {.number_or_bits = group, .is_number = true});
}

bool TlsSetPeerPublic(pubkey::DhKey& key, ByteView value) {
  constexpr uint8_t kUncompressed = 4;
  const bool is_point = key.is_ecdh && !pubkey::HasEncodedKeys(key.peer_key.curve_id);
  if (value.empty() || (is_point && value[0] != kUncompressed)) return false;
  return key.SetPeerPublic(value) == 0;
}

int TlsPublicValue(const pubkey::DhKey& key, ByteString& out) {
  // Padded to the length of p: 2048 bits give (2048 + 7) / 8 = 256 bytes, even when the number
  // itself is shorter.
  if (!key.is_ecdh) return key.own_public.ToUnsignedBytes(out, (key.p.GetBitLength() + 7) / 8);
  if (pubkey::HasEncodedKeys(key.own_key.curve_id)) return key.own_key.encoded_public_key.CopyTo(out);
  return key.own_key.GetEncodedPoint(false, out);
}

int TlsSharedSecret(pubkey::DhKey& key, TlsLeadingZeros zeros, ByteString& out) {
  if (key.is_ecdh) {
    if (key.own_key.curve_id != key.peer_key.curve_id) return pubkey::PubkeyError::kEcCurvesDiffer;
    return pubkey::EcdhComputeSharedSecret(key.own_key, key.peer_key, out);
  }
  if (int error = pubkey::DhComputeSharedSecretCng(key.peer_public, key.x, key.p, key.z)) return error;
  return key.z.ToUnsignedBytes(out, zeros == TlsLeadingZeros::kKept ? (key.p.GetBitLength() + 7) / 8 : 0);
}

}  // namespace tarn::tls
