// Key agreement on Curve25519 and Curve448 (RFC 7748). Scalars, public values and secrets are little-endian, 32
// bytes for X25519 and 56 for X448.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct KeyAgreementError {
  enum : int {
    kWrongLength = 0x90001,
    kLowOrderPoint = 0x90002,
  };
};

// kWrongLength unless all three have the curve's length; kLowOrderPoint when the result is zero, whatever the
// scalar is: the peer's value is of no use then. The scalar is clamped first.
[[nodiscard]] int X25519(ByteView scalar, ByteView u, std::span<uint8_t> out);
[[nodiscard]] int X448(ByteView scalar, ByteView u, std::span<uint8_t> out);

// kEcInvalidKey for a private key of another length.
[[nodiscard]] int X25519PublicFromPrivate(ByteView private_key, ByteString& out);
[[nodiscard]] int X448PublicFromPrivate(ByteView private_key, ByteString& out);

void ClampCurve25519Scalar(uint8_t* scalar);
void ClampCurve448Scalar(uint8_t* scalar);

}  // namespace tarn::pubkey
