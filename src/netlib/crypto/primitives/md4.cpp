/*
 * Folds each block into four chaining words: Compress runs a copy of them through 48 steps, taking
 * constants, turns and word order from kRounds and the bitwise function from Mix, then adds the
 * copy back.
 */
#include "netlib/crypto/primitives/md4.h"

#include "netlib/crypto/primitives/roots.h"

namespace tarn::crypto {

namespace {

struct Round {
  uint32_t constant;
  int turns[4];
  uint8_t order[16];  // of the message words
};
constexpr Round kRounds[] = {
    {0, {3, 7, 11, 19}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}},
    {RootDigits30(2, 2), {3, 5, 9, 13}, {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15}},
    {RootDigits30(3, 2), {3, 9, 11, 15}, {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}},
};

uint32_t Mix(size_t round, uint32_t b, uint32_t c, uint32_t d) {
  if (round == 0) return d ^ (b & (c ^ d));
  if (round == 1) return (b & c) | (d & (b | c));
  return b ^ c ^ d;
}

}  // namespace

void Md4Algorithm::Compress(Word* words, const uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += kBlock) {
    Word v[kWords] = {words[0], words[1], words[2], words[3]};
    for (size_t i = 0; i < 48; ++i) {
      const Round& round = kRounds[i / 16];
      // The roles of the four words move from step to step while the values stay in place: step 0
      // changes v[0], step 1 v[3], step 2 v[2], step 3 v[1].
      Word& a = v[(48 - i) % 4];
      a += Mix(i / 16, v[(49 - i) % 4], v[(50 - i) % 4], v[(51 - i) % 4]) + round.constant +
           LoadLittle<Word>(blocks + 4 * round.order[i % 16]);
      a = std::rotl(a, round.turns[i % 4]);
    }
    for (size_t i = 0; i < kWords; ++i) words[i] += v[i];
  }
}

}  // namespace tarn::crypto
