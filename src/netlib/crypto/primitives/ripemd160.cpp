/*
 * Folds blocks into five chaining words through two separate lines of 80 steps. Both lines start
 * from the same chaining words but differ in constants, in message order and in the sequence of
 * their bitwise functions. Compress joins their results with the old words, each taken from a
 * different place, to make the next chaining value.
 */
#include "netlib/crypto/primitives/ripemd160.h"

#include "netlib/crypto/primitives/roots.h"

namespace tarn::crypto {

namespace {

constexpr size_t kRounds = 5;

// A block runs through two lines of five rounds side by side.
struct Line {
  uint32_t constants[kRounds];
  uint8_t order[kRounds][16];  // of the message words
};

// Each round takes the words of the one before in the order of one permutation.
constexpr Line MakeLine(size_t step, size_t first, const uint32_t (&constants)[kRounds]) {
  constexpr uint8_t kPermutation[16] = {7, 4, 13, 1, 10, 6, 15, 3, 12, 0, 9, 5, 2, 14, 11, 8};
  Line line = {};
  for (size_t round = 0; round < kRounds; ++round) {
    line.constants[round] = constants[round];
    for (size_t i = 0; i < 16; ++i)
      line.order[round][i] =
          static_cast<uint8_t>(round == 0 ? (first + step * i) % 16 : kPermutation[line.order[round - 1][i]]);
  }
  return line;
}

constexpr Line kLeft =
    MakeLine(1, 0, {0, RootDigits30(2, 2), RootDigits30(3, 2), RootDigits30(5, 2), RootDigits30(7, 2)});
constexpr Line kRight =
    MakeLine(9, 5, {RootDigits30(2, 3), RootDigits30(3, 3), RootDigits30(5, 3), RootDigits30(7, 3), 0});

// How far each message word is turned in each round, in both lines.
constexpr uint8_t kTurns[kRounds][16] = {
    {11, 14, 15, 12, 5, 8, 7, 9, 11, 13, 14, 15, 6, 7, 9, 8},
    {12, 13, 11, 15, 6, 9, 9, 7, 12, 15, 11, 13, 7, 8, 7, 7},
    {13, 15, 14, 11, 7, 7, 6, 8, 13, 14, 13, 12, 5, 5, 6, 9},
    {14, 11, 12, 14, 8, 6, 5, 5, 15, 12, 15, 14, 9, 9, 8, 6},
    {15, 12, 13, 13, 9, 5, 8, 6, 14, 11, 12, 11, 8, 6, 5, 5},
};

// Kinds 1 and 3 both choose bit by bit: in 1, b picks c or d; in 3, d picks b or c.
uint32_t Mix(size_t kind, uint32_t b, uint32_t c, uint32_t d) {
  switch (kind) {
    case 0:
      return b ^ c ^ d;
    case 1:
      return d ^ (b & (c ^ d));
    case 2:
      return (b | ~c) ^ d;
    case 3:
      return c ^ (d & (b ^ c));
    default:
      return b ^ (c | ~d);
  }
}

using Words = std::array<uint32_t, 5>;

Words RunLine(const Line& line, bool is_right, const uint32_t* words, const uint8_t* block) {
  Words v = {words[0], words[1], words[2], words[3], words[4]};
  for (size_t round = 0; round < kRounds; ++round)
    for (size_t i = 0; i < 16; ++i) {
      const size_t input = line.order[round][i];
      auto& [a, b, c, d, e] = v;
      // The right line goes through the kinds backwards, from 4 to 0.
      const uint32_t sum = a + Mix(is_right ? kRounds - 1 - round : round, b, c, d) + line.constants[round] +
                           LoadLittle<uint32_t>(block + 4 * input);
      // The new array is complete before it is assigned, so the names still stand for the old
      // values on the right side. The turn belongs to the message word, not to the step.
      v = {e, std::rotl(sum, kTurns[round][input]) + e, b, std::rotl(c, 10), d};
    }
  return v;
}

}  // namespace

void Ripemd160Algorithm::Compress(Word* words, const uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += kBlock) {
    const Words left = RunLine(kLeft, false, words, blocks);
    const Words right = RunLine(kRight, true, words, blocks);
    // The loop overwrites words[0] first, but the last word still needs its old value: words[4]
    // becomes before + left[1] + right[2].
    const Word before = words[0];
    for (size_t i = 0; i < kWords; ++i)
      words[i] = (i + 1 < kWords ? words[i + 1] : before) + left[(i + 2) % 5] + right[(i + 3) % 5];
  }
}

}  // namespace tarn::crypto
