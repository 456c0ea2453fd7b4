#include "vault/base/camellia.h"

#include <algorithm>
#include <bit>
#include <span>

#include "netlib/base/bytes/endian.h"

namespace tarn::vault {

namespace {

// RFC 3713, 2.4.1; the three other boxes are this one with rotated input or output.
constexpr uint8_t kBox[256] = {
    112, 130, 44,  236, 179, 39,  192, 229, 228, 133, 87,  53,  234, 12,  174, 65,  35,  239, 107, 147,
    69,  25,  165, 33,  237, 14,  79,  78,  29,  101, 146, 189, 134, 184, 175, 143, 124, 235, 31,  206,
    62,  48,  220, 95,  94,  197, 11,  26,  166, 225, 57,  202, 213, 71,  93,  61,  217, 1,   90,  214,
    81,  86,  108, 77,  139, 13,  154, 102, 251, 204, 176, 45,  116, 18,  43,  32,  240, 177, 132, 153,
    223, 76,  203, 194, 52,  126, 118, 5,   109, 183, 169, 49,  209, 23,  4,   215, 20,  88,  58,  97,
    222, 27,  17,  28,  50,  15,  156, 22,  83,  24,  242, 34,  254, 68,  207, 178, 195, 181, 122, 145,
    36,  8,   232, 168, 96,  252, 105, 80,  170, 208, 160, 125, 161, 137, 98,  151, 84,  91,  30,  149,
    224, 255, 100, 210, 16,  196, 0,   72,  163, 247, 117, 219, 138, 3,   230, 218, 9,   63,  221, 148,
    135, 92,  131, 2,   205, 74,  144, 51,  115, 103, 246, 243, 157, 127, 191, 226, 82,  155, 216, 38,
    200, 55,  198, 59,  129, 150, 111, 75,  19,  190, 99,  46,  233, 121, 167, 140, 159, 110, 188, 142,
    41,  245, 249, 182, 47,  253, 180, 89,  120, 152, 6,   106, 231, 70,  113, 186, 212, 37,  171, 66,
    136, 162, 141, 250, 114, 7,   185, 85,  248, 238, 172, 10,  54,  73,  42,  104, 60,  56,  241, 164,
    64,  40,  211, 123, 187, 201, 67,  193, 21,  227, 173, 244, 119, 199, 128, 158,
};

enum class Turn { kNone, kOutputBy1, kOutputBy7, kInputBy1 };

// What a byte, from the highest on, becomes in the round function (2.4.1), and which result bytes it enters (2.4.2).
struct ByteRule {
  Turn turn;
  uint64_t enters;
};
constexpr ByteRule kByteRules[8] = {
    {Turn::kNone, 0xFFFFFF00FF0000FF},      {Turn::kOutputBy1, 0x00FFFFFFFFFF0000},
    {Turn::kOutputBy7, 0xFF00FFFF00FFFF00}, {Turn::kInputBy1, 0xFFFF00FF0000FFFF},
    {Turn::kOutputBy1, 0x00FFFFFF00FFFFFF}, {Turn::kOutputBy7, 0xFF00FFFFFF00FFFF},
    {Turn::kInputBy1, 0xFFFF00FFFFFF00FF},  {Turn::kNone, 0xFFFFFF00FFFFFF00},
};

constexpr uint8_t Substitute(uint8_t byte, Turn turn) {
  switch (turn) {
    case Turn::kOutputBy1:
      return std::rotl(kBox[byte], 1);
    case Turn::kOutputBy7:
      return std::rotl(kBox[byte], 7);
    case Turn::kInputBy1:
      return kBox[std::rotl(byte, 1)];
    case Turn::kNone:
      break;
  }
  return kBox[byte];
}

constexpr auto kRoundTables = [] {
  std::array<std::array<uint64_t, 256>, 8> tables = {};
  for (size_t place = 0; place < 8; ++place)
    for (size_t byte = 0; byte < 256; ++byte)
      tables[place][byte] =
          kByteRules[place].enters &
          uint64_t{0x0101010101010101} * Substitute(static_cast<uint8_t>(byte), kByteRules[place].turn);
  return tables;
}();

uint64_t Round(uint64_t value, uint64_t subkey) {
  value ^= subkey;
  uint64_t result = 0;
  for (size_t place = 0; place < 8; ++place) result ^= kRoundTables[place][value >> (56 - 8 * place) & 0xFF];
  return result;
}

uint64_t Join(uint32_t high, uint32_t low) {
  return uint64_t{high} << 32 | low;
}

uint64_t Layer(uint64_t value, uint64_t subkey) {
  uint32_t high = static_cast<uint32_t>(value >> 32), low = static_cast<uint32_t>(value);
  low ^= std::rotl(high & static_cast<uint32_t>(subkey >> 32), 1);
  high ^= low | static_cast<uint32_t>(subkey);
  return Join(high, low);
}

uint64_t InverseLayer(uint64_t value, uint64_t subkey) {
  uint32_t high = static_cast<uint32_t>(value >> 32), low = static_cast<uint32_t>(value);
  high ^= low | static_cast<uint32_t>(subkey);
  low ^= std::rotl(high & static_cast<uint32_t>(subkey >> 32), 1);
  return Join(high, low);
}

struct Half128 {
  uint64_t high = 0;
  uint64_t low = 0;
};

Half128 RotateLeft(Half128 value, int bits) {
  if (bits >= 64) {
    std::swap(value.high, value.low);
    bits -= 64;
  }
  if (bits == 0) return value;
  return {value.high << bits | value.low >> (64 - bits), value.low << bits | value.high >> (64 - bits)};
}

// 2.2: the subkeys are halves of these four, rotated.
struct KeyMaterial {
  Half128 left, right, a, b;
};

KeyMaterial Expand(const uint8_t* key, uint32_t key_bits) {
  constexpr uint64_t kSigma[6] = {0xA09E667F3BCC908B, 0xB67AE8584CAA73B2, 0xC6EF372FE94F82BE,
                                  0x54FF53A5F1D36F1C, 0x10E527FADE682D1D, 0xB05688C2B3E6C1FD};
  KeyMaterial keys;
  keys.left = {LoadBig<uint64_t>(key), LoadBig<uint64_t>(key + 8)};
  if (key_bits >= 192) keys.right.high = LoadBig<uint64_t>(key + 16);
  if (key_bits == 192) keys.right.low = ~keys.right.high;
  if (key_bits == 256) keys.right.low = LoadBig<uint64_t>(key + 24);
  auto mix = [&kSigma](Half128 value, size_t first) {
    value.low ^= Round(value.high, kSigma[first]);
    value.high ^= Round(value.low, kSigma[first + 1]);
    return value;
  };
  Half128 value = mix({keys.left.high ^ keys.right.high, keys.left.low ^ keys.right.low}, 0);
  keys.a = mix({value.high ^ keys.left.high, value.low ^ keys.left.low}, 2);
  keys.b = mix({keys.a.high ^ keys.right.high, keys.a.low ^ keys.right.low}, 4);
  return keys;
}

// Two subkeys, in the order of their use: both halves of one key, rotated. One pair of the short schedule mixes two.
struct SubkeyPair {
  Half128 KeyMaterial::*high;
  int high_bits;
  Half128 KeyMaterial::*low;
  int low_bits;
};
constexpr SubkeyPair Both(Half128 KeyMaterial::*key, int bits) {
  return {key, bits, key, bits};
}

constexpr auto kLeft = &KeyMaterial::left;
constexpr auto kRight = &KeyMaterial::right;
constexpr auto kA = &KeyMaterial::a;
constexpr auto kB = &KeyMaterial::b;
constexpr SubkeyPair kShortSchedule[] = {
    Both(kLeft, 0),  Both(kA, 0),         Both(kLeft, 15), Both(kA, 15),    Both(kA, 30),
    Both(kLeft, 45), {kA, 45, kLeft, 60}, Both(kA, 60),    Both(kLeft, 77), Both(kLeft, 94),
    Both(kA, 94),    Both(kLeft, 111),    Both(kA, 111),
};
constexpr SubkeyPair kLongSchedule[] = {
    Both(kLeft, 0),  Both(kB, 0),      Both(kRight, 15), Both(kA, 15),     Both(kRight, 30), Both(kB, 30),
    Both(kLeft, 45), Both(kA, 45),     Both(kLeft, 60),  Both(kRight, 60), Both(kB, 60),     Both(kLeft, 77),
    Both(kA, 77),    Both(kRight, 94), Both(kA, 94),     Both(kLeft, 111), Both(kB, 111),
};

constexpr uint32_t kRoundsPerLayer = 6;

}  // namespace

int CamelliaSetupEncryptKey(const uint8_t* key, uint32_t key_bits, CamelliaSubkeys* subkeys) {
  *subkeys = {};
  if (key_bits != 128 && key_bits != 192 && key_bits != 256) return -1;
  const KeyMaterial keys = Expand(key, key_bits);
  const std::span<const SubkeyPair> schedule = key_bits == 128 ? std::span<const SubkeyPair>(kShortSchedule)
                                                               : std::span<const SubkeyPair>(kLongSchedule);
  for (const SubkeyPair& pair : schedule) {
    subkeys->words[subkeys->count++] = RotateLeft(keys.*pair.high, pair.high_bits).high;
    subkeys->words[subkeys->count++] = RotateLeft(keys.*pair.low, pair.low_bits).low;
  }
  return 0;
}

// The other way round, but for the order within the first and the last pair.
int CamelliaSetupDecryptKey(const uint8_t* key, uint32_t key_bits, CamelliaSubkeys* subkeys) {
  if (CamelliaSetupEncryptKey(key, key_bits, subkeys) != 0) return -1;
  auto begin = subkeys->words.begin(), end = begin + subkeys->count;
  std::reverse(begin, end);
  std::swap(begin[0], begin[1]);
  std::swap(end[-1], end[-2]);
  return 0;
}

void CamelliaCryptBlock(const CamelliaSubkeys& subkeys, const uint8_t* in, uint8_t* out) {
  const uint64_t* next = subkeys.words.data();
  const uint64_t* last = next + subkeys.count - 2;
  uint64_t left = LoadBig<uint64_t>(in) ^ *next++;
  uint64_t right = LoadBig<uint64_t>(in + 8) ^ *next++;
  for (;;) {
    for (uint32_t round = 0; round < kRoundsPerLayer; round += 2) {
      right ^= Round(left, *next++);
      left ^= Round(right, *next++);
    }
    if (next == last) break;
    left = Layer(left, *next++);
    right = InverseLayer(right, *next++);
  }
  StoreBig(out, right ^ last[0]);
  StoreBig(out + 8, left ^ last[1]);
}

}  // namespace tarn::vault
