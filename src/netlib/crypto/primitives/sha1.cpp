/*
 * Folds blocks into five chaining words through 80 steps unrolled at compile time, with message
 * words read as big-endian and stretched on the way, and adds the outcome to the words it started
 * from.
 */
#include "netlib/crypto/primitives/sha1.h"

#include <utility>

#include "netlib/crypto/primitives/roots.h"

namespace tarn::crypto {

namespace {

constexpr uint32_t kConstants[] = {RootDigits30(2, 2), RootDigits30(3, 2), RootDigits30(5, 2),
                                   RootDigits30(10, 2)};

template <size_t Round>
uint32_t Mix(uint32_t b, uint32_t c, uint32_t d) {
  if constexpr (Round == 0) return d ^ (b & (c ^ d));
  if constexpr (Round == 2) return (b & c) + (d & (b ^ c));  // never both: the sum needs no wait for either
  return b ^ c ^ d;
}

// Of the message words only the last 16 are kept.
template <size_t I>
[[gnu::always_inline]] inline void Step(uint32_t* v, uint32_t* w, const uint8_t* block) {
  // Places count modulo 16, so I + 13, I + 8 and I + 2 are the words 3, 8 and 14 steps back, and
  // w[I % 16] still holds the one 16 back.
  if constexpr (I < 16)
    w[I] = LoadBig<uint32_t>(block + 4 * I);
  else
    w[I % 16] = std::rotl(w[(I + 13) % 16] ^ w[(I + 8) % 16] ^ w[(I + 2) % 16] ^ w[I % 16], 1);
  const uint32_t a = v[(80 - I) % 5], c = v[(82 - I) % 5], d = v[(83 - I) % 5];
  uint32_t& b = v[(81 - I) % 5];
  uint32_t& e = v[(84 - I) % 5];
  // This must come before b is turned, since Mix takes the old b. The e written here is the next
  // step's a.
  e += w[I % 16] + kConstants[I / 20] + Mix<I / 20>(b, c, d) + std::rotl(a, 5);
  b = std::rotl(b, 30);
}

template <size_t... I>
[[gnu::always_inline]] inline void AllSteps(uint32_t* v, const uint8_t* block, std::index_sequence<I...>) {
  // Needs no start values: the first 16 steps fill it before any later step looks back.
  uint32_t w[16];
  (Step<I>(v, w, block), ...);
}

}  // namespace

void Sha1Algorithm::Compress(Word* words, const uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += kBlock) {
    Word v[kWords] = {words[0], words[1], words[2], words[3], words[4]};
    AllSteps(v, blocks, std::make_index_sequence<80>());
    for (size_t i = 0; i < kWords; ++i) words[i] += v[i];
  }
}

}  // namespace tarn::crypto
