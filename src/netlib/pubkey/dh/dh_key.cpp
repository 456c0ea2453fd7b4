#include "netlib/pubkey/dh/dh_key.h"

#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

constexpr int kMaxPrimeBits = 10000;  // the peer may choose it

}  // namespace

int DhKey::GenerateEphemeral() {
  if (p.GetBitLength() > kMaxPrimeBits) return PubkeyError::kDhGroupRefused;
  if (bits == 0) bits = p.GetBitLength();
  if (int error = BigInteger::RandomBelow(BigInteger::PowerOfTwo(bits / 8 * 8), x)) return error;
  return g.ModPow(x, p, own_public);
}

int DhKey::SetPeerPublic(ByteView value) {
  peer_public = BigInteger::FromBytes(value);
  return 0;
}

int DhComputeSharedSecretCng(const BigInteger& peer_public, const BigInteger& x, const BigInteger& p,
                             BigInteger& z) {
  if (p.GetBitLength() > kMaxPrimeBits) return PubkeyError::kDhGroupRefused;
  if (peer_public <= 1 || peer_public >= p.Sub(1)) return PubkeyError::kEcNoPublicKey;
  return peer_public.ModPow(x, p, z);
}

}  // namespace tarn::pubkey
