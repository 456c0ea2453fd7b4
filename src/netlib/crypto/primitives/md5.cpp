/*
 * Folds blocks of 64 bytes into four chaining words that the caller keeps between calls. Compress
 * copies the words, AllSteps unrolls 64 steps over the copy, and the sums go back into the
 * chaining words for the next block. The step number is a template argument throughout, so table
 * entries, word places and the choice in Mix are settled at compile time.
 */
#include "netlib/crypto/primitives/md5.h"

#include <utility>

namespace tarn::crypto {

namespace {

// The sines of 1 to 64, without their signs, in 32 bits behind the point.
constexpr std::array<uint32_t, 64> kSines = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391,
};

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

// The comma fold runs the steps in ascending order, which they need: each reads the word that the
// step before has written.
template <size_t... I>
[[gnu::always_inline]] inline void AllSteps(uint32_t* v, const uint8_t* block, std::index_sequence<I...>) {
  (Step<I>(v, block), ...);
}

}  // namespace

void Md5Algorithm::Compress(Word* words, const uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += kBlock) {
    Word v[kWords] = {words[0], words[1], words[2], words[3]};
    AllSteps(v, blocks, std::make_index_sequence<64>());
    // After 64 steps, a multiple of four, each word is back in its first role, so v[i] belongs to
    // words[i].
    for (size_t i = 0; i < kWords; ++i) words[i] += v[i];
  }
}

}  // namespace tarn::crypto
