// Numbers modulo 2^448 - 2^224 - 1, the field of X448 and Ed448 (RFC 7748, RFC 8032). No operation but the
// comparisons branches on a value or looks one up in a table, so secrets may go through all of them.
//
// A number has eight limbs of 56 bits and a little more, the lowest first.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarn::pubkey {

struct Fe448 {
  static constexpr int kBytes = 56;

  uint64_t limbs[8] = {};
};

constexpr Fe448 kFe448One = {{1}};

Fe448 Fe448Add(const Fe448& a, const Fe448& b);
Fe448 Fe448Sub(const Fe448& a, const Fe448& b);
Fe448 Fe448Neg(const Fe448& a);
Fe448 Fe448Mul(const Fe448& a, const Fe448& b);
Fe448 Fe448Square(const Fe448& a);
Fe448 Fe448MulSmall(const Fe448& a, uint32_t factor);
Fe448 Fe448Invert(const Fe448& a);   // of 0: 0
Fe448 Fe448InvSqrt(const Fe448& a);  // a^((p - 3) / 4): ±1/√a when a is a square, else of no use

void Fe448CondMove(Fe448& a, const Fe448& b, uint64_t move);  // 1: a becomes b; 0: it stays
void Fe448CondSwap(Fe448& a, Fe448& b, uint64_t swap);

bool Fe448IsZero(const Fe448& a);
bool Fe448Equal(const Fe448& a, const Fe448& b);
bool Fe448LowBit(const Fe448& a);  // of its bytes

// 56 little-endian bytes. False when they spell the prime or more; the number is taken all the same.
bool Fe448FromBytes(Fe448* out, const uint8_t* bytes);
void Fe448ToBytes(uint8_t* out, const Fe448& a);

}  // namespace tarn::pubkey
