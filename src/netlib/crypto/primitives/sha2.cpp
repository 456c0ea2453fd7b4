#include "netlib/crypto/primitives/sha2.h"

#include "netlib/crypto/primitives/roots.h"

namespace tarn::crypto::sha2 {

namespace {

// The rotations of the four functions (FIPS 180-4, 4.1). Those of a big one are steps, each behind the one before:
// so the word is copied once only. The last of a small one is a shift.
struct Rotations {
  int big0[3], big1[3], small0[3], small1[3];
};
constexpr Rotations kRotations32 = {{2, 11, 9}, {6, 5, 14}, {7, 18, 3}, {17, 19, 10}};
constexpr Rotations kRotations64 = {{28, 6, 5}, {14, 4, 23}, {1, 8, 7}, {19, 61, 6}};

template <size_t Rounds, typename Word>
constexpr std::array<Word, Rounds> RoundConstants() {
  std::array<Word, Rounds> constants = {};
  auto fractions = PrimeRootFractions<Rounds>(3);
  for (size_t i = 0; i < Rounds; ++i)
    constants[i] = static_cast<Word>(fractions[i] >> (64 - 8 * sizeof(Word)));
  return constants;
}

constexpr auto kConstants32 = RoundConstants<64, uint32_t>();
constexpr auto kConstants64 = RoundConstants<80, uint64_t>();
constexpr auto kSquareRoots = PrimeRootFractions<16>(2);

template <typename Word>
constexpr Word Big(Word x, const int (&by)[3]) {
  return std::rotr(x ^ std::rotr(x ^ std::rotr(x, by[2]), by[1]), by[0]);
}

template <typename Word>
constexpr Word Small(Word x, const int (&by)[3]) {
  return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ (x >> by[2]);
}

// One round. The caller renames the words instead of moving them; `bc` is b ^ c, which the round before had as a ^ b.
template <typename Word>
[[gnu::always_inline]] constexpr void Round(const Rotations& by, Word a, Word b, Word& bc, Word& d, Word e,
                                            Word f, Word g, Word& h, Word input) {
  const Word ab = a ^ b;
  const Word sum = h + Big(e, by.big1) + (g ^ (e & (f ^ g))) + input;
  d += sum;
  h = sum + Big(a, by.big0) + (b ^ (ab & bc));
  bc = ab;
}

// Sixteen rounds, all written out: the compiler leaves a loop of such a size as it is. Behind the first sixteen each
// message word is replaced by the next one before it is used.
template <bool IsFirst, typename Word>
[[gnu::always_inline]] constexpr void Rounds16(const Rotations& by, const Word* constants, Word* v, Word* w) {
  auto input = [&](size_t i) {
    if (!IsFirst)
      w[i] += Small(w[(i + 14) % 16], by.small1) + w[(i + 9) % 16] + Small(w[(i + 1) % 16], by.small0);
    return constants[i] + w[i];
  };
  Word a = v[0], b = v[1], c = v[2], d = v[3], e = v[4], f = v[5], g = v[6], h = v[7], bc = b ^ c;
  Round(by, a, b, bc, d, e, f, g, h, input(0));
  Round(by, h, a, bc, c, d, e, f, g, input(1));
  Round(by, g, h, bc, b, c, d, e, f, input(2));
  Round(by, f, g, bc, a, b, c, d, e, input(3));
  Round(by, e, f, bc, h, a, b, c, d, input(4));
  Round(by, d, e, bc, g, h, a, b, c, input(5));
  Round(by, c, d, bc, f, g, h, a, b, input(6));
  Round(by, b, c, bc, e, f, g, h, a, input(7));
  Round(by, a, b, bc, d, e, f, g, h, input(8));
  Round(by, h, a, bc, c, d, e, f, g, input(9));
  Round(by, g, h, bc, b, c, d, e, f, input(10));
  Round(by, f, g, bc, a, b, c, d, e, input(11));
  Round(by, e, f, bc, h, a, b, c, d, input(12));
  Round(by, d, e, bc, g, h, a, b, c, input(13));
  Round(by, c, d, bc, f, g, h, a, b, input(14));
  Round(by, b, c, bc, e, f, g, h, a, input(15));
  v[0] = a, v[1] = b, v[2] = c, v[3] = d, v[4] = e, v[5] = f, v[6] = g, v[7] = h;
}

template <typename Word, size_t Rounds>
[[gnu::always_inline]] constexpr void CompressBlock(const Rotations& by,
                                                    const std::array<Word, Rounds>& constants, Word* words,
                                                    Word* w) {
  Word v[8] = {};
  for (size_t i = 0; i < 8; ++i) v[i] = words[i];
  Rounds16<true>(by, constants.data(), v, w);
  for (size_t round = 16; round < Rounds; round += 16) Rounds16<false>(by, &constants[round], v, w);
  for (size_t i = 0; i < 8; ++i) words[i] += v[i];
}

template <typename Word, size_t Rounds>
void CompressBlocks(const Rotations& by, const std::array<Word, Rounds>& constants, Word* words,
                    const uint8_t* blocks, size_t count) {
  for (; count > 0; --count) {
    Word w[16];
    for (Word& word : w) {
      word = LoadBig<Word>(blocks);
      blocks += sizeof word;
    }
    CompressBlock(by, constants, words, w);
  }
}

using Words64 = std::array<uint64_t, 8>;

constexpr Words64 Sha512Start() {
  Words64 start = {};
  for (size_t i = 0; i < start.size(); ++i) start[i] = kSquareRoots[i];
  return start;
}

// The digest of the algorithm's own name, by a SHA-512 whose start words are changed (FIPS 180-4, 5.3.6).
constexpr Words64 TruncatedStart(const char (&name)[12]) {
  Words64 start = Sha512Start();
  for (uint64_t& word : start) word ^= 0xA5A5A5A5A5A5A5A5;
  constexpr size_t kLength = sizeof name - 1;
  uint64_t w[16] = {};
  for (size_t i = 0; i <= kLength; ++i) {
    const uint64_t byte = i < kLength ? static_cast<uint8_t>(name[i]) : 0x80;
    w[i / 8] |= byte << (56 - 8 * (i % 8));
  }
  w[15] = 8 * kLength;
  CompressBlock(kRotations64, kConstants64, start.data(), w);
  return start;
}

}  // namespace

void Sha256::Compress(Word* words, const uint8_t* blocks, size_t count) {
  CompressBlocks(kRotations32, kConstants32, words, blocks, count);
}

void Sha512::Compress(Word* words, const uint8_t* blocks, size_t count) {
  CompressBlocks(kRotations64, kConstants64, words, blocks, count);
}

constinit const std::array<uint32_t, 8> Sha256::kStart = [] {
  std::array<uint32_t, 8> start = {};
  for (size_t i = 0; i < start.size(); ++i) start[i] = static_cast<uint32_t>(kSquareRoots[i] >> 32);
  return start;
}();

constinit const std::array<uint32_t, 8> Sha224::kStart = [] {
  std::array<uint32_t, 8> start = {};
  for (size_t i = 0; i < start.size(); ++i) start[i] = static_cast<uint32_t>(kSquareRoots[8 + i]);
  return start;
}();

constinit const Words64 Sha512::kStart = Sha512Start();

constinit const Words64 Sha384::kStart = [] {
  Words64 start = {};
  for (size_t i = 0; i < start.size(); ++i) start[i] = kSquareRoots[8 + i];
  return start;
}();

constinit const Words64 Sha512_224::kStart = TruncatedStart("SHA-512/224");
constinit const Words64 Sha512_256::kStart = TruncatedStart("SHA-512/256");

}  // namespace tarn::crypto::sha2
