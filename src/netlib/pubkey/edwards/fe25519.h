// Numbers modulo 2^255 - 19, the field of X25519 and Ed25519 (RFC 7748, RFC 8032). No operation but
// Fe25519IsNonZero branches on a value or looks one up in a table, so secrets may go through all of them.
//
// A number has five limbs of 51 bits, the lowest first. Add and Sub don't carry: they take what the other
// operations return, and Sub also takes sums; their results go to the multiplying operations or to ToBytes.
#pragma once

#include <cstdint>

namespace tarn::pubkey {

struct Fe25519 {
  static constexpr int kBytes = 32;

  uint64_t limbs[5] = {};
};

constexpr Fe25519 kFe25519One = {{1}};

Fe25519 Fe25519Add(const Fe25519& f, const Fe25519& g);
Fe25519 Fe25519Sub(const Fe25519& f, const Fe25519& g);
Fe25519 Fe25519Neg(const Fe25519& f);
Fe25519 Fe25519Mul(const Fe25519& f, const Fe25519& g);
Fe25519 Fe25519Square(const Fe25519& f);
Fe25519 Fe25519Mul121666(const Fe25519& f);
Fe25519 Fe25519Invert(const Fe25519& z);    // of 0: 0
Fe25519 Fe25519Pow22523(const Fe25519& z);  // z^(2^252 - 3), the way to square roots

void Fe25519CondMove(Fe25519& f, const Fe25519& g, uint64_t move);  // 1: f becomes g; 0: it stays
void Fe25519CondSwap(Fe25519& f, Fe25519& g, uint64_t swap);

bool Fe25519IsNegative(const Fe25519& f);  // the lowest bit of its bytes
bool Fe25519IsNonZero(const Fe25519& f);

// 32 little-endian bytes, whose topmost bit doesn't count. Those that spell the prime or more are taken.
Fe25519 Fe25519FromBytes(const uint8_t* bytes);
void Fe25519ToBytes(uint8_t* out, const Fe25519& f);

}  // namespace tarn::pubkey
