// Points of the curve of Ed448 (RFC 8032): x² + y² = 1 - 39081·x²·y² modulo 2^448 - 2^224 - 1. One formula adds
// any two of them, equal, opposite or of small order.
#pragma once

#include "netlib/pubkey/ec/field.h"
#include "netlib/pubkey/edwards/fe448.h"

namespace tarn::pubkey {

struct Ed448Point {  // x = X/Z, y = Y/Z, X·Y = Z·T
  static constexpr int kBytes = 57;

  Fe448 x, y, z, t;
};

constexpr Ed448Point kEd448Neutral = {{}, kFe448One, kFe448One, {}};

// Numbers modulo the order of the base point.
using Sc448 = FixedNumber<7>;
const EcField<7>& Ed448Order();

Ed448Point Ed448Add(const Ed448Point& p, const Ed448Point& q);
Ed448Point Ed448Double(const Ed448Point& p);
Ed448Point Ed448Neg(const Ed448Point& p);
bool Ed448PointEqual(const Ed448Point& p, const Ed448Point& q);

// The base point times a scalar below its order, in the same time for all of them.
Ed448Point Ed448ScalarMultBase(const Sc448& scalar);
// a·p + b·base for public scalars.
Ed448Point Ed448DoubleScalarMultVartime(const Sc448& a, const Ed448Point& p, const Sc448& b);

// 57 bytes. False when they spell no point; of the last byte only the top bit counts.
[[nodiscard]] bool Ed448PointFromBytes(Ed448Point* out, const uint8_t* bytes);
void Ed448PointToBytes(uint8_t* out, const Ed448Point& p);

Fe448 Ed448MontgomeryU(const Ed448Point& p);  // the same point for X448

}  // namespace tarn::pubkey
