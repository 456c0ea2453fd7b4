// Signatures with Ed25519 and Ed448 keys (RFC 8032). Seeds and public keys have 32 bytes for Ed25519 and 57 for
// Ed448, signatures twice as many.
//
// The Ph forms sign the message's digest: SHA-512 for Ed25519, SHAKE256 for Ed448, 64 bytes each. With `prehashed`
// the message already is that digest. A context has at most 255 bytes, and the Ctx form of Ed25519 wants one.
//
// Signing takes the public key as it is given: with one that is not the seed's, the signature is worthless and two of
// them give the private key away. Whoever holds keys from outside compares the two first.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct EdDsaError {
  enum : int {
    kKeyLength = 0x81000,
    kPrehashLength = 0x81004,
    kContextLength = 0x81005,
  };
};

[[nodiscard]] int Ed25519PublicFromSeed(ByteView seed, ByteString& out);
[[nodiscard]] int Ed25519Sign(ByteView message, ByteView public_key, ByteView seed, ByteString& signature);
[[nodiscard]] int Ed25519CtxSign(ByteView message, ByteView context, ByteView public_key, ByteView seed,
                                 ByteString& signature);
[[nodiscard]] int Ed25519PhSign(ByteView message, bool prehashed, ByteView context, ByteView public_key,
                                ByteView seed, ByteString& signature);
bool Ed25519Verify(ByteView message, ByteView public_key, ByteView signature);
bool Ed25519CtxVerify(ByteView message, ByteView context, ByteView public_key, ByteView signature);
bool Ed25519PhVerify(ByteView message, bool prehashed, ByteView context, ByteView public_key,
                     ByteView signature);

[[nodiscard]] int Ed448PublicFromSeed(ByteView seed, ByteString& out);
[[nodiscard]] int Ed448Sign(ByteView message, ByteView context, ByteView public_key, ByteView seed,
                            ByteString& signature);
[[nodiscard]] int Ed448PhSign(ByteView message, bool prehashed, ByteView context, ByteView public_key,
                              ByteView seed, ByteString& signature);
bool Ed448Verify(ByteView message, ByteView context, ByteView public_key, ByteView signature);
bool Ed448PhVerify(ByteView message, bool prehashed, ByteView context, ByteView public_key,
                   ByteView signature);

// The same keys on the curve's Montgomery form, for X25519 and X448.
[[nodiscard]] int Ed25519SeedToX25519(ByteView seed, ByteString& private_key);
[[nodiscard]] int Ed25519PublicToX25519(ByteView public_key, ByteString& out);  // kEcInvalidKey
[[nodiscard]] int Ed448SeedToX448(ByteView seed, ByteString& private_key);
[[nodiscard]] int Ed448PublicToX448(ByteView public_key, ByteString& out);

}  // namespace tarn::pubkey
