// Schnorr signatures on Curve448 with SHA-512. Points are written as one number of 56 bytes (RFC 9496, 5.3), which
// leaves out their part of small order.
//
// A private key has 144 bytes: its scalar, the public key and the seed that both were made from. Signatures have 112.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct SchnorrError {
  enum : int {
    kSeedLength = 0x81000,
    kKeyLength = 0x81002,
    kKeyScalar = 0x81006,  // not below the order of the base point
  };
};

[[nodiscard]] int Curve448SchnorrDeriveKey(ByteView seed, ByteString& private_key);  // of 32 bytes
[[nodiscard]] int Curve448SchnorrSign(ByteView message, ByteView private_key, ByteString& signature);
bool Curve448SchnorrVerify(ByteView message, ByteView public_key, ByteView signature);

}  // namespace tarn::pubkey
