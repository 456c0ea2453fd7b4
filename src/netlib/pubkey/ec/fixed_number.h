// Unsigned numbers of a fixed length, for the arithmetic of curves: 64-bit words, the least significant first.
// They are plain values on the stack. No operation but BnFromBytes branches on a value.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/pubkey/bignum/words.h"

namespace tarn::pubkey {

template <int N>
struct FixedNumber {
  static constexpr int kBytes = 8 * N;

  uint64_t words[N] = {};

  friend bool operator==(const FixedNumber&, const FixedNumber&) = default;
};

// The bytes begin with the most significant one. False when the number needs more than N words.
template <int N>
[[nodiscard]] bool BnFromBytes(ByteView bytes, FixedNumber<N>* out) {
  while (!bytes.empty() && bytes[0] == 0) bytes = bytes.subspan(1);
  if (bytes.size() > FixedNumber<N>::kBytes) return false;
  *out = {};
  for (size_t i = 0; i < bytes.size(); ++i)
    out->words[i / 8] |= uint64_t{bytes[bytes.size() - 1 - i]} << (i % 8 * 8);
  return true;
}

// Writes the lowest `length` bytes, the most significant first.
template <int N>
void BnToBytes(const FixedNumber<N>& a, uint8_t* out, int length) {
  for (int i = 0; i < length; ++i)
    out[length - 1 - i] = i / 8 < N ? static_cast<uint8_t>(a.words[i / 8] >> (i % 8 * 8)) : 0;
}

// 8N bytes, the least significant first.
template <int N>
void BnFromLittleEndian(const uint8_t* bytes, FixedNumber<N>* out) {
  std::memcpy(out->words, bytes, FixedNumber<N>::kBytes);
}

template <int N>
void BnToLittleEndian(const FixedNumber<N>& a, uint8_t* out) {
  std::memcpy(out, a.words, FixedNumber<N>::kBytes);
}

// Both return what the topmost word passes on: 0 or 1.
template <int N>
uint64_t BnAdd(const FixedNumber<N>& a, const FixedNumber<N>& b, FixedNumber<N>* sum) {
  uint64_t carry = 0;
  for (int i = 0; i < N; ++i) {
    uint64_t word;
    const bool overflow = __builtin_add_overflow(a.words[i], b.words[i], &word);
    carry = uint64_t{overflow} | __builtin_add_overflow(word, carry, &sum->words[i]);
  }
  return carry;
}

template <int N>
uint64_t BnSub(const FixedNumber<N>& a, const FixedNumber<N>& b, FixedNumber<N>* difference) {
  uint64_t borrow = 0;
  for (int i = 0; i < N; ++i) {
    uint64_t word;
    const bool overflow = __builtin_sub_overflow(a.words[i], b.words[i], &word);
    borrow = uint64_t{overflow} | __builtin_sub_overflow(word, borrow, &difference->words[i]);
  }
  return borrow;
}

template <int N>
bool BnLess(const FixedNumber<N>& a, const FixedNumber<N>& b) {
  FixedNumber<N> difference;
  return BnSub(a, b, &difference) != 0;
}

template <int N>
bool BnIsZero(const FixedNumber<N>& a) {
  uint64_t bits = 0;
  for (uint64_t word : a.words) bits |= word;
  return bits == 0;
}

template <int N>
void BnShiftRight(FixedNumber<N>* a, int count) {  // by less than a word
  if (count == 0) return;
  for (int i = 0; i < N; ++i) {
    const uint64_t above = i + 1 < N ? a->words[i + 1] : 0;
    a->words[i] = a->words[i] >> count | above << (64 - count);
  }
}

// `count` bits from a position on, less than a word; above the number they are zeros.
template <int N>
uint64_t BnBits(const FixedNumber<N>& a, int position, int count) {
  const int word = position / 64, shift = position % 64;
  uint64_t bits = a.words[word] >> shift;
  if (shift + count > 64 && word + 1 < N) bits |= a.words[word + 1] << (64 - shift);
  return bits & ((uint64_t{1} << count) - 1);
}

// a where the mask is 0, b where it is all ones.
template <int N>
FixedNumber<N> BnSelect(const FixedNumber<N>& a, const FixedNumber<N>& b, uint64_t mask) {
  FixedNumber<N> chosen;
  for (int i = 0; i < N; ++i) {
    // Word by word: else the compiler branches on what made the mask, or waits for words to become vectors.
    asm("" : "+r"(mask));
    chosen.words[i] = a.words[i] ^ ((a.words[i] ^ b.words[i]) & mask);
  }
  return chosen;
}

}  // namespace tarn::pubkey
