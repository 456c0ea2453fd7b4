// Points of the curve of Ed25519 (RFC 8032): -x² + y² = 1 + d·x²·y² modulo 2^255 - 19.
//
// A point that was added or doubled is "completed"; it becomes projective when a doubling comes next and extended
// when an addition does, which is the cheapest way through a scalar multiplication.
#pragma once

#include "netlib/pubkey/edwards/fe25519.h"

namespace tarn::pubkey {

struct Ge25519Projective {  // x = X/Z, y = Y/Z
  Fe25519 x, y, z;
};

struct Ge25519Extended {  // the same, and X·Y = Z·T
  Fe25519 x, y, z, t;
};

struct Ge25519Completed {  // x = X/Z, y = Y/T
  Fe25519 x, y, z, t;
};

struct Ge25519Cached {  // an extended point, ready to be added
  Fe25519 y_plus_x, y_minus_x, z, t2d;
};

constexpr Ge25519Extended kGe25519Neutral = {{}, kFe25519One, kFe25519One, {}};

Ge25519Completed Ge25519Add(const Ge25519Extended& p, const Ge25519Cached& q);
Ge25519Completed Ge25519Sub(const Ge25519Extended& p, const Ge25519Cached& q);
Ge25519Completed Ge25519DoubleProjective(const Ge25519Projective& p);

Ge25519Projective Ge25519CompletedToProjective(const Ge25519Completed& p);
Ge25519Extended Ge25519CompletedToExtended(const Ge25519Completed& p);
Ge25519Projective Ge25519ExtendedToProjective(const Ge25519Extended& p);
Ge25519Cached Ge25519ExtendedToCached(const Ge25519Extended& p);

// Scalars are 32 little-endian bytes.

// The base point times a scalar below 2^255, in the same time for all of them.
Ge25519Extended Ge25519ScalarMultBase(const uint8_t* scalar);

// a·p + b·base for public scalars.
Ge25519Projective Ge25519DoubleScalarMultVartime(const uint8_t* a, const Ge25519Extended& p,
                                                 const uint8_t* b);

// Decodes 32 bytes to the NEGATIVE of their point, which is what a verification needs. False when no point of the
// curve has such a y.
[[nodiscard]] bool Ge25519FromBytes(Ge25519Extended* out, const uint8_t* bytes);
void Ge25519ToBytes(uint8_t* out, const Ge25519Projective& p);

Fe25519 Ge25519MontgomeryU(const Ge25519Extended& p);  // the same point for X25519

}  // namespace tarn::pubkey
