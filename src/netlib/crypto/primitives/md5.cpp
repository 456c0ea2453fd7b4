#include "netlib/crypto/primitives/md5.h"

#include <cmath>
#include <utility>

namespace tarn::crypto {

namespace {

constexpr auto kSines = [] {
  std::array<uint32_t, 64> sines = {};
  for (size_t i = 0; i < sines.size(); ++i)
    sines[i] = static_cast<uint32_t>(0x1p32 * std::fabs(std::sin(static_cast<double>(i + 1))));
  return sines;
}();

struct Round {
  size_t first, step;  // of the message words that it takes
  int turns[4];
};
constexpr Round kRounds[] = {
    {0, 1, {7, 12, 17, 22}}, {1, 5, {5, 9, 14, 20}}, {5, 3, {4, 11, 16, 23}}, {0, 7, {6, 10, 15, 21}}};

template <size_t Round>
uint32_t Mix(uint32_t b, uint32_t c, uint32_t d) {
  if constexpr (Round == 0) return d ^ (b & (c ^ d));
  if constexpr (Round == 1) return (b & d) + (c & ~d);  // never both: the sum needs no wait for either
  if constexpr (Round == 2) return b ^ c ^ d;
  if constexpr (Round == 3) return c ^ (b | ~d);
}

template <size_t I>
[[gnu::always_inline]] inline void Step(uint32_t* v, const uint8_t* block) {
  constexpr Round kRound = kRounds[I / 16];
  constexpr size_t kInput = (kRound.first + I * kRound.step) % 16;
  uint32_t& a = v[(64 - I) % 4];
  const uint32_t b = v[(65 - I) % 4], c = v[(66 - I) % 4], d = v[(67 - I) % 4];
  a += kSines[I] + LoadLittle<uint32_t>(block + 4 * kInput) + Mix<I / 16>(b, c, d);
  a = b + std::rotl(a, kRound.turns[I % 4]);
}

template <size_t... I>
[[gnu::always_inline]] inline void AllSteps(uint32_t* v, const uint8_t* block, std::index_sequence<I...>) {
  (Step<I>(v, block), ...);
}

}  // namespace

void Md5Algorithm::Compress(Word* words, const uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += kBlock) {
    Word v[kWords] = {words[0], words[1], words[2], words[3]};
    AllSteps(v, blocks, std::make_index_sequence<64>());
    for (size_t i = 0; i < kWords; ++i) words[i] += v[i];
  }
}

}  // namespace tarn::crypto
