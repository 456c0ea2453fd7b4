/*
 * Multiplies a point by a clamped scalar, for a shared secret or a public key. X25519 and X448
 * check the lengths, clamp a copy of the scalar and go one of two ways: the base point's bytes
 * lead to a multiplication on the Edwards curve that is mapped back to u, other bytes to the
 * Montgomery ladder. The result is encoded into `out` and then tested for zero. A public key comes
 * from the same call with the base point as u.
 */
#include "netlib/pubkey/edwards/x25519.h"

#include <algorithm>
#include <array>
#include <tuple>

#include "netlib/pubkey/edwards/ed448_point.h"
#include "netlib/pubkey/edwards/ge25519.h"
#include "netlib/pubkey/edwards/montgomery_ladder.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

using Key25519 = std::array<uint8_t, Fe25519::kBytes>;
using Key448 = std::array<uint8_t, Fe448::kBytes>;

constexpr Key25519 kBase25519 = {9};
constexpr Key448 kBase448 = {5};

template <typename Key>
Key Clamped(ByteView scalar, void (*clamp)(uint8_t*)) {
  Key clamped;
  // The copy has no bound of its own; the callers have compared the lengths before.
  std::copy(scalar.begin(), scalar.end(), clamped.begin());
  clamp(clamped.data());
  return clamped;
}

// The base point has a table on the Edwards curve, from which there is a way back.
Fe25519 MultipleOfBase(const Key25519& scalar) {
  return Ge25519MontgomeryU(Ge25519ScalarMultBase(scalar.data()));
}

Fe448 MultipleOfBase(const Key448& scalar) {
  // A clamped scalar has bit 447 set and so exceeds the group order, which is just below 2^446;
  // hence the way through the order's field.
  const EcField<7>& order = Ed448Order();
  return Ed448MontgomeryU(Ed448ScalarMultBase(order.ToNumber(order.FromLittleEndian(scalar))));
}

// Reads every byte without stopping early, so the time does not tell where the first nonzero one
// is.
int CheckSecret(std::span<const uint8_t> secret) {
  uint8_t bits = 0;
  for (uint8_t byte : secret) bits |= byte;
  return bits == 0 ? KeyAgreementError::kLowOrderPoint : 0;
}

template <typename Key>
int PublicFromPrivate(int (*multiply)(ByteView, ByteView, std::span<uint8_t>), const Key& base,
                      ByteView private_key, ByteString& out) {
  if (private_key.size() != base.size()) return PubkeyError::kEcInvalidKey;
  Key public_key;
  if (int error = multiply(private_key, base, public_key)) return error;
  return out.Assign(static_cast<int>(public_key.size()), public_key.data());
}

}  // namespace

// Clearing three bits makes the scalar a multiple of the cofactor 8. A last byte of 0xff becomes
// 0x7f, one of 0x00 becomes 0x40.
void ClampCurve25519Scalar(uint8_t* scalar) {
  scalar[0] &= 0xf8;
  scalar[31] = (scalar[31] & 0x7f) | 0x40;
}

// The cofactor is 4 here, so two bits are cleared.
void ClampCurve448Scalar(uint8_t* scalar) {
  scalar[0] &= 0xfc;
  scalar[55] |= 0x80;
}

int X25519(ByteView scalar, ByteView u, std::span<uint8_t> out) {
  constexpr size_t kLength = Fe25519::kBytes;
  if (scalar.size() != kLength || u.size() != kLength || out.size() != kLength)
    return KeyAgreementError::kWrongLength;
  const Key25519 clamped = Clamped<Key25519>(scalar, ClampCurve25519Scalar);
  Fe25519 result;
  // The choice depends on u, which is public, and not on the scalar.
  if (std::equal(u.begin(), u.end(), kBase25519.begin())) {
    result = MultipleOfBase(clamped);
  } else {
    result = MontgomeryLadder<Curve25519Field>(clamped.data(), Fe25519FromBytes(u.data()));
  }
  Fe25519ToBytes(out.data(), result);
  return CheckSecret(out);
}

int X448(ByteView scalar, ByteView u, std::span<uint8_t> out) {
  constexpr size_t kLength = Fe448::kBytes;
  if (scalar.size() != kLength || u.size() != kLength || out.size() != kLength)
    return KeyAgreementError::kWrongLength;
  const Key448 clamped = Clamped<Key448>(scalar, ClampCurve448Scalar);
  Fe448 result;
  if (std::equal(u.begin(), u.end(), kBase448.begin())) {
    result = MultipleOfBase(clamped);
  } else {
    Fe448 point;
    // RFC 7748 accepts a u that is not below the prime, so the decoder's verdict is dropped.
    std::ignore = Fe448FromBytes(&point, u.data());
    result = MontgomeryLadder<Curve448Field>(clamped.data(), point);
  }
  Fe448ToBytes(out.data(), result);
  return CheckSecret(out);
}

int X25519PublicFromPrivate(ByteView private_key, ByteString& out) {
  return PublicFromPrivate(X25519, kBase25519, private_key, out);
}

int X448PublicFromPrivate(ByteView private_key, ByteString& out) {
  return PublicFromPrivate(X448, kBase448, private_key, out);
}

}  // namespace tarn::pubkey
