// Arithmetic on bare arrays of machine words, the least significant one first. Nothing is allocated and
// nothing checked: the caller brings room enough. An output may be one of the inputs unless it says
// otherwise.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarn::pubkey {

using Word = uint64_t;
using DoubleWord = unsigned __int128;
constexpr int kWordBits = 64;

// Of equal lengths: -1, 0 or 1.
int WordsCompare(const Word* a, const Word* b, size_t count);

// out = a + b and out = a - b; the result is what is carried out of the top word.
Word WordsAdd(Word* out, const Word* a, const Word* b, size_t count);
Word WordsSubtract(Word* out, const Word* a, const Word* b, size_t count);

// out += a * factor and out -= a * factor, over `count` words; the result belongs to the word after them.
Word WordsMulAddWord(Word* out, const Word* a, size_t count, Word factor);
Word WordsMulSub(Word* out, const Word* a, size_t count, Word factor);

// The product has a_count + b_count words, the square twice as many as its root. The output must be neither
// input.
void WordsMultiply(Word* out, const Word* a, size_t a_count, const Word* b, size_t b_count);
void WordsSquare(Word* out, const Word* a, size_t count);

// -1 / modulus modulo 2^64, for an odd modulus with that lowest word.
Word MontgomeryInverse(Word lowest_word);

// out = value / 2^(64 * count) modulo an odd modulus of `count` words. The value has twice as many, is below
// modulus * 2^(64 * count) and is used up.
void WordsMontgomeryReduce(Word* out, Word* value, const Word* modulus, size_t count, Word inverse);

}  // namespace tarn::pubkey
