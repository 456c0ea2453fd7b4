// The key exchange of one TLS handshake: Diffie–Hellman modulo a prime, or on an elliptic curve.
//
//   DhKey exchange;                                           // a client that was sent p and g
//   exchange.p = …, exchange.g = …;
//   if (int error = exchange.GenerateEphemeral()) return error;
//   if (int error = exchange.SetPeerPublic(peer_bytes)) return error;
//   if (int error = DhComputeSharedSecretCng(exchange.peer_public, exchange.x, exchange.p, exchange.z)) …
#pragma once

#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/records/ec_key_data.h"

namespace tarn::pubkey {

struct DhKey {
  BigInteger g, p;                     // the group
  BigInteger x;                        // the own private value
  BigInteger own_public, peer_public;  // public values
  BigInteger z;                        // the shared secret
  int bits = 0;                        // of the group, or 8 for each byte of the curve's field
  int named_group = 0;                 // TLS's number for it; g and p must be that one's

  bool is_ecdh = false;  // only then are these used:
  EcKeyData own_key, peer_key;

  void Reset() { *this = DhKey(); }

  // Draws x and computes the public value. kDhGroupRefused for a prime that would take minutes, or that the
  // platform refuses while it has to do the work. On a curve: makes the own key on that of the peer's.
  [[nodiscard]] int GenerateEphemeral();
  // On a curve the value is an encoded point; kEcInvalidKey when it is none.
  [[nodiscard]] int SetPeerPublic(ByteView value);
};

// Makes the own key on the curve that it names, and the exchange one on curves.
[[nodiscard]] int TlsPrepareEcdheKey(DhKey& exchange);

// What a key is made in: a group by TLS's number for it, or one of a size in bits; where there is none of
// exactly that size, the smallest. -1 for an unknown number.
struct DhGroupChoice {
  int number_or_bits;
  bool is_number;
  bool is_export = false;  // 512 bits, whatever else is asked for
};
// Takes the group and makes the own key; an exchange on curves gets a key as from TlsPrepareEcdheKey.
[[nodiscard]] int TlsPrepareEphemeralKey(DhKey& exchange, const DhGroupChoice& choice);

// z = peer ^ x modulo p. PubkeyError::kEcNoPublicKey for 0, 1, p - 1 and whatever isn't below p: with those
// anybody knows the secret.
[[nodiscard]] int DhComputeSharedSecretCng(const BigInteger& peer_public, const BigInteger& x,
                                           const BigInteger& p, BigInteger& z);

}  // namespace tarn::pubkey
