// The published domain parameters of curves, as hexadecimal text.
#pragma once

#include <cstdint>

namespace tarn::pubkey {

struct EcCurveRow {
  enum Kind : uint8_t { kPrime, kBinary };  // p is the field's prime, or its polynomial over GF(2)

  int table_id;
  Kind kind;
  uint32_t cofactor;
  const char *p, *a, *b, *gx, *gy, *n;
  const char* seed;  // what the standard made a and b from, if it says so
};

const EcCurveRow* FindEcCurveRow(int table_id);  // null when there is none

}  // namespace tarn::pubkey
