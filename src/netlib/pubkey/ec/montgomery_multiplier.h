// The one operation that decides how fast curves are: a product modulo an odd number of N words (Montgomery, 1985).
#pragma once

#include "netlib/pubkey/ec/fixed_number.h"

namespace tarn::pubkey {

template <int N>
class MontgomeryMultiplier {
 public:
  using Number = FixedNumber<N>;

  explicit MontgomeryMultiplier(const Number& modulus)
      : modulus_(modulus), prime_(PrimeOf(modulus)), negative_inverse_(MontgomeryInverse(modulus.words[0])) {}

  const Number& Modulus() const { return modulus_; }

  // A number below twice the modulus, with its carry, modulo that.
  Number ReduceOnce(const Number& a, uint64_t carry) const {
    Number reduced;
    const uint64_t borrow = BnSub(a, modulus_, &reduced);
    return BnSelect(reduced, a, 0 - (borrow & (carry ^ 1)));
  }

  // a · b / 2^(64N) modulo the modulus, below which one of the two must be. Out of line, since a curve's formulas
  // would otherwise outgrow the processor's cache.
  [[gnu::noinline]] Number Multiply(const Number& a, const Number& b) const {
    uint64_t product[2 * N] = {};
#pragma GCC unroll 9
    for (int i = 0; i < N; ++i) {
      uint64_t carry = 0;
#pragma GCC unroll 9
      for (int j = 0; j < N; ++j) product[i + j] = MulAdd(a.words[i], b.words[j], product[i + j], &carry);
      product[i + N] = carry;
    }
    uint64_t carry = 0;
    if (N == 4 && prime_ == Prime::kP256) {
#pragma GCC unroll 9
      for (int i = 0; i < N; ++i) carry = ClearWordP256(product + i, carry);
    } else if (N == 9 && prime_ == Prime::kP521) {
#pragma GCC unroll 9
      for (int i = 0; i < N; ++i) carry = ClearWordP521(product + i, carry);
    } else {
#pragma GCC unroll 9
      for (int i = 0; i < N; ++i) carry = ClearWord(product + i, carry);
    }
    Number result;
    for (int i = 0; i < N; ++i) result.words[i] = product[N + i];
    return ReduceOnce(result, carry);
  }

 private:
  enum class Prime { kAny, kP256, kP521 };

  // Each adds the multiple of the modulus that makes the lowest word zero. The carry belongs to the word N places
  // above it, and the result to the next one. With the two primes most of the multiplications are shifts.
  uint64_t ClearWord(uint64_t* words, uint64_t carry_above) const {
    const uint64_t q = words[0] * negative_inverse_;
    uint64_t carry = 0;
#pragma GCC unroll 9
    for (int i = 0; i < N; ++i) words[i] = MulAdd(q, modulus_.words[i], words[i], &carry);
    return AddWord(&words[N], carry, carry_above);
  }

  static uint64_t ClearWordP256(uint64_t* words, uint64_t carry_above) {
    const uint64_t q = words[0];
    uint64_t carry = AddWord(&words[1], q << 32, 0);
    carry = AddWord(&words[2], q >> 32, carry);
    words[3] = MulAdd(q, 0xffffffff00000001, words[3], &carry);
    return AddWord(&words[4], carry, carry_above);
  }

  static uint64_t ClearWordP521(uint64_t* words, uint64_t carry_above) {
    const uint64_t q = words[0];
    const uint64_t carry = AddWord(&words[8], q << 9, 0);
    return AddWord(&words[9], (q >> 55) + carry, carry_above);
  }

  static uint64_t AddWord(uint64_t* word, uint64_t a, uint64_t b) {
    const DoubleWord sum = DoubleWord{*word} + a + b;
    *word = static_cast<uint64_t>(sum);
    return static_cast<uint64_t>(sum >> 64);
  }

  static uint64_t MulAdd(uint64_t a, uint64_t b, uint64_t c, uint64_t* carry) {
    const DoubleWord word = DoubleWord{a} * b + c + *carry;
    *carry = static_cast<uint64_t>(word >> 64);
    return static_cast<uint64_t>(word);
  }

  static Number P521() {
    Number prime;
    for (uint64_t& word : prime.words) word = ~uint64_t{0};
    prime.words[N - 1] = 0x1ff;
    return prime;
  }

  static Prime PrimeOf(const Number& modulus) {
    if constexpr (N == 4)
      if (modulus == Number{{~uint64_t{0}, 0xffffffff, 0, 0xffffffff00000001}}) return Prime::kP256;
    if constexpr (N == 9)
      if (modulus == P521()) return Prime::kP521;
    return Prime::kAny;
  }

  Number modulus_;
  Prime prime_;
  uint64_t negative_inverse_;  // -1 / modulus modulo 2^64
};

}  // namespace tarn::pubkey
