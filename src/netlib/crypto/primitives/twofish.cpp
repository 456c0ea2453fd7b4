/*
 * Turns a key into a schedule and runs 16-byte blocks through it. The set-up makes 40 subkeys from
 * the key's even and odd words, and four tables from remainders of the key, so that the work on a
 * block is lookups, additions, rotations and exclusive-ors. Both directions compute the same two
 * words x and y in a round; decryption takes the subkeys backwards and turns each rotation round.
 * The schedule must be set up before either direction runs, and they don't change it.
 */
#include "netlib/crypto/primitives/twofish.h"

#include <algorithm>
#include <bit>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

namespace {

constexpr uint8_t kPermutations[2][256] = {
#include "netlib/crypto/primitives/twofish_tables.inc"
};

// Which permutation each byte of a word goes through, before each of up to four key words and at the end.
constexpr uint8_t kOrder[4][5] = {{1, 1, 0, 0, 1}, {0, 1, 1, 0, 0}, {0, 0, 0, 1, 1}, {1, 0, 1, 1, 0}};
constexpr size_t kMostKeyWords = 4;

// The first `count` words are in use; a key of 32 bytes fills all four.
struct KeyWords {
  std::array<uint32_t, kMostKeyWords> words = {};
  size_t count = 0;
};

// Halves x in the field with the given polynomial.
constexpr uint32_t Half(uint32_t x, uint32_t polynomial) {
  // An odd x gets the polynomial added first, which makes it divisible: half of 1 with 0x169 is
  // 0xB4, and doubling 0xB4 leads back to 1.
  return x >> 1 ^ (x & 1 ? polynomial >> 1 : 0);
}

// A byte of a word through the key-dependent permutations.
uint8_t Permute(size_t place, uint8_t byte, const KeyWords& key) {
  for (size_t i = key.count; i-- > 0;) {
    // Shorter keys join the order late: with two key words the columns are 2 and 3, then 4 at the
    // end; with four they start at 0.
    byte = kPermutations[kOrder[place][kMostKeyWords - 1 - i]][byte];
    byte ^= static_cast<uint8_t>(key.words[i] >> (8 * place));
  }
  return kPermutations[kOrder[place][kMostKeyWords]][byte];
}

// The column of the distance-separable matrix for a byte's place, times the byte.
uint32_t MixByte(size_t place, uint8_t byte) {
  constexpr uint32_t kPolynomial = 0x169;
  const uint32_t half = Half(byte, kPolynomial), quarter = Half(half, kPolynomial);
  // The matrix has three factors, built here without a multiplication. For byte 1, half is 0xB4
  // and quarter 0x5A, so a is 1, b is 0x5B and c is 0xEF.
  const uint32_t a = byte, b = a ^ quarter, c = b ^ half;
  switch (place) {
    case 0:
      return a | b << 8 | c << 16 | c << 24;
    case 1:
      return c | c << 8 | b << 16 | a << 24;
    case 2:
      return b | c << 8 | a << 16 | c << 24;
    default:
      return b | a << 8 | c << 16 | b << 24;
  }
}

uint32_t MixWord(uint32_t word, const KeyWords& key) {
  uint32_t mixed = 0;
  for (size_t place = 0; place < 4; ++place)
    mixed ^= MixByte(place, Permute(place, static_cast<uint8_t>(word >> (8 * place)), key));
  return mixed;
}

// Eight key bytes as a polynomial, and what a division by the Reed-Solomon code's generator leaves of it.
uint32_t Remainder(uint32_t low, uint32_t high) {
  constexpr uint32_t kPolynomial = 0x14D;
  const auto divide = [](uint32_t word) {
    for (int i = 0; i < 4; ++i) {
      const uint32_t top = word >> 24;
      const uint32_t twice = (top << 1 ^ (top & 0x80 ? kPolynomial : 0)) & 0xFF;
      // The generator's coefficients are 1, both, twice, both, 1. The shift drops the top byte,
      // and its multiples go into the four bytes below: 0x01000000 becomes 0xA402A401 after one
      // step.
      const uint32_t both = Half(top, kPolynomial) ^ twice;
      word = word << 8 ^ (both << 24 | twice << 16 | both << 8 | top);
    }
    return word;
  };
  // The high word is reduced first; what is left of it lines up with the low word, and the sum is
  // reduced again.
  return divide(divide(high) ^ low);
}

// Gives what MixWord would with the remainders as its key: each table entry already holds the
// permuted byte times its matrix column.
uint32_t Substitute(const TwofishKeySchedule& schedule, uint32_t word) {
  const auto& boxes = schedule.boxes;
  return boxes[0][word & 0xFF] ^ boxes[1][word >> 8 & 0xFF] ^ boxes[2][word >> 16 & 0xFF] ^
         boxes[3][word >> 24];
}

using Block = std::array<uint32_t, 4>;

Block LoadWhitened(const uint8_t* in, const uint32_t* subkeys) {
  Block block;
  for (size_t i = 0; i < 4; ++i) block[i] = LoadLittle<uint32_t>(in + 4 * i) ^ subkeys[i];
  return block;
}

// The halves change places on their way out.
void StoreWhitened(const Block& block, const uint32_t* subkeys, uint8_t* out) {
  // Word 0 of the output is block[2]. This undoes the swap at the end of the last round, so the
  // other direction loads as a and b the very words that round computed x and y from.
  for (size_t i = 0; i < 4; ++i) StoreLittle(out + 4 * i, block[(i + 2) % 4] ^ subkeys[i]);
}

constexpr size_t kRounds = 16;
constexpr size_t kInputWhitening = 0, kOutputWhitening = 4, kRoundSubkeys = 8;

}  // namespace

void TwofishSetupKey(TwofishKeySchedule& schedule, ByteView key) {
  // Room for the longest key, 32 bytes; the copy doesn't check, so a longer one must not come
  // here.
  std::array<uint8_t, 32> padded = {};
  std::ranges::copy(key, padded.begin());
  KeyWords even, odd, remainders;
  // Rounded up to whole groups of 8 bytes, with at least two: 5 bytes count as 16, and 17 as 24.
  even.count = odd.count = remainders.count = std::max<size_t>((key.size() + 7) / 8, 2);
  for (size_t i = 0; i < even.count; ++i) {
    even.words[i] = LoadLittle<uint32_t>(&padded[8 * i]);
    odd.words[i] = LoadLittle<uint32_t>(&padded[8 * i + 4]);
    // In reverse order: with a 16-byte key, the first eight bytes give word 1 and the last eight
    // word 0.
    remainders.words[even.count - 1 - i] = Remainder(even.words[i], odd.words[i]);
  }
  for (uint32_t i = 0; i < schedule.subkeys.size(); i += 2) {
    constexpr uint32_t kEachByte = 0x01010101;
    // All four bytes of the input are the same number, i for the even words and i + 1 for the odd
    // ones.
    const uint32_t a = MixWord(i * kEachByte, even);
    const uint32_t b = std::rotl(MixWord((i + 1) * kEachByte, odd), 8);
    schedule.subkeys[i] = a + b;
    schedule.subkeys[i + 1] = std::rotl(a + 2 * b, 9);
  }
  for (size_t place = 0; place < 4; ++place)
    for (size_t byte = 0; byte < 256; ++byte)
      schedule.boxes[place][byte] = MixByte(place, Permute(place, static_cast<uint8_t>(byte), remainders));
}

void TwofishEncryptBlock(const TwofishKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  auto [a, b, c, d] = LoadWhitened(in, &schedule.subkeys[kInputWhitening]);
  for (size_t i = 0; i < kRounds; ++i) {
    const uint32_t* subkeys = &schedule.subkeys[kRoundSubkeys + 2 * i];
    // Turning b by 8 bits first lets one set of tables serve both words.
    const uint32_t x = Substitute(schedule, a), y = Substitute(schedule, std::rotl(b, 8));
    c = std::rotr(c ^ (x + y + subkeys[0]), 1);
    d = std::rotl(d, 1) ^ (x + 2 * y + subkeys[1]);
    std::swap(a, c);
    std::swap(b, d);
  }
  StoreWhitened({a, b, c, d}, &schedule.subkeys[kOutputWhitening], out);
}

void TwofishDecryptBlock(const TwofishKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  auto [a, b, c, d] = LoadWhitened(in, &schedule.subkeys[kOutputWhitening]);
  for (size_t i = kRounds; i-- > 0;) {
    const uint32_t* subkeys = &schedule.subkeys[kRoundSubkeys + 2 * i];
    const uint32_t x = Substitute(schedule, a), y = Substitute(schedule, std::rotl(b, 8));
    // Encryption rotated c after the exclusive-or and d before it, so here c is turned back first
    // and d last.
    c = std::rotl(c, 1) ^ (x + y + subkeys[0]);
    d = std::rotr(d ^ (x + 2 * y + subkeys[1]), 1);
    std::swap(a, c);
    std::swap(b, d);
  }
  StoreWhitened({a, b, c, d}, &schedule.subkeys[kInputWhitening], out);
}

}  // namespace tarn::crypto
