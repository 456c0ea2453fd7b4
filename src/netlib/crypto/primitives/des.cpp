#include "netlib/crypto/primitives/des.h"

#include <algorithm>
#include <bit>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

constexpr size_t kRounds = 16;
constexpr size_t kBoxes = 8;

// The standard's tables. Bits count from 1, which is the most significant one.

// Of each box its four rows of 16, as digits.
constexpr const char* kSubstitutes[kBoxes] = {
    "E4D12FB83A6C59070F74E2D1A6CB953841E8D62BFC973A50FC8249175B3EA06D",
    "F18E6B34972DC05A3D47F28EC01A69B50E7BA4D158C6932FD8A13F42B67C05E9",
    "A09E63F51DC7B428D709346A285ECBF1D6498F30B12C5AE71AD069874FE3B52C",
    "7DE3069A1285BC4FD8B56F03472C1AE9A690CB7DF13E52843F06A1D8945BC72E",
    "2C417AB6853FD0E9EB2C47D150FA3986421BAD78F9C5630EB8C71E2D6F09A453",
    "C1AF92680D34E75BAF427C9561DE0B389EF528C3704A1DB6432C95FABE17608D",
    "4B2EF08D3C975A61D0B7491AE35C2F8614BDC37EAF6805926BD814A7950FE23C",
    "D2846FB1A93E50C71FD8A374C56B0E927B419CE206ADF35821E74A8DFC90356B",
};
constexpr uint8_t kPermutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                      2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
constexpr uint8_t kKeyBits[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                  35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                  46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr uint8_t kRoundKeyBits[48] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                       26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                       51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
constexpr int kKeyTurns[kRounds] = {1, 2, 4, 6, 8, 10, 12, 14, 15, 17, 19, 21, 23, 25, 27, 28};

// What a box makes of its six bits, where the permutation puts it. During the rounds both halves are turned left by
// one bit, so that every six bits lie within a byte.
constexpr auto kBoxWords = [] {
  std::array<std::array<uint32_t, 64>, kBoxes> words = {};
  for (size_t box = 0; box < kBoxes; ++box)
    for (size_t six = 0; six < 64; ++six) {
      const size_t row = (six >> 4 & 2) | (six & 1), column = six >> 1 & 15;
      const auto digit = static_cast<uint32_t>(HexDigitValue(kSubstitutes[box][16 * row + column]));
      const uint32_t plain = digit << (28 - 4 * box);
      uint32_t moved = 0;
      for (uint8_t from : kPermutation) moved = moved << 1 | (plain >> (32 - from) & 1);
      words[box][six] = std::rotl(moved, 1);
    }
  return words;
}();

// The bits of `a` under the mask change places with those of `b` that lie `shift` higher.
void SwapBits(uint32_t& a, uint32_t& b, int shift, uint32_t mask) {
  const uint32_t change = (b >> shift ^ a) & mask;
  a ^= change;
  b ^= change << shift;
}

struct Halves {
  uint32_t left, right;
};

Halves LoadPermuted(const uint8_t* block) {
  uint32_t left = LoadBig<uint32_t>(block), right = LoadBig<uint32_t>(block + 4);
  SwapBits(right, left, 4, 0x0F0F0F0F);
  SwapBits(right, left, 16, 0x0000FFFF);
  SwapBits(left, right, 2, 0x33333333);
  SwapBits(left, right, 8, 0x00FF00FF);
  right = std::rotl(right, 1);
  SwapBits(left, right, 0, 0xAAAAAAAA);
  return {std::rotl(left, 1), right};
}

void StorePermuted(Halves halves, uint8_t* block) {
  uint32_t left = std::rotr(halves.left, 1), right = halves.right;
  SwapBits(left, right, 0, 0xAAAAAAAA);
  right = std::rotr(right, 1);
  SwapBits(left, right, 8, 0x00FF00FF);
  SwapBits(left, right, 2, 0x33333333);
  SwapBits(right, left, 16, 0x0000FFFF);
  SwapBits(right, left, 4, 0x0F0F0F0F);
  StoreBig(block, left);
  StoreBig(block + 4, right);
}

// Of the eight groups of six bits that a round expands a half to, the odd ones in one word and the even ones in the
// other, each in the low bits of a byte.
struct Expanded {
  uint32_t odd, even;
};

uint32_t Substitute(Expanded bits) {
  return kBoxWords[0][bits.odd >> 24 & 63] ^ kBoxWords[2][bits.odd >> 16 & 63] ^
         kBoxWords[4][bits.odd >> 8 & 63] ^ kBoxWords[6][bits.odd & 63] ^ kBoxWords[1][bits.even >> 24 & 63] ^
         kBoxWords[3][bits.even >> 16 & 63] ^ kBoxWords[5][bits.even >> 8 & 63] ^
         kBoxWords[7][bits.even & 63];
}

struct Unsalted {
  Expanded operator()(Expanded bits) const { return bits; }
};

// The halves come out exchanged, as the standard has them.
template <typename Salt = Unsalted>
Halves RunRounds(const DesKeySchedule& schedule, Halves halves, Salt salt = {}) {
  const auto mix = [&](uint32_t half, const uint32_t* key) {
    const Expanded bits = salt({std::rotr(half, 4), half});
    return Substitute({bits.odd ^ key[0], bits.even ^ key[1]});
  };
  for (size_t i = 0; i < schedule.size(); i += 4) {
    halves.left ^= mix(halves.right, &schedule[i]);
    halves.right ^= mix(halves.left, &schedule[i + 2]);
  }
  return {halves.right, halves.left};
}

}  // namespace

void DesSetupKey(DesKeySchedule& schedule, const uint8_t* key, DesDirection direction) {
  constexpr uint64_t kHalf = (uint64_t{1} << 28) - 1;
  const auto whole = LoadBig<uint64_t>(key);
  uint64_t bits = 0;
  for (uint8_t from : kKeyBits) bits = bits << 1 | (whole >> (64 - from) & 1);
  const auto turn = [](uint64_t half, int by) { return (half << by | half >> (28 - by)) & kHalf; };
  for (size_t round = 0; round < kRounds; ++round) {
    const int by = kKeyTurns[direction == DesDirection::kEncrypt ? round : kRounds - 1 - round];
    const uint64_t turned = turn(bits >> 28, by) << 28 | turn(bits & kHalf, by);
    uint32_t* words = &schedule[2 * round];
    words[0] = words[1] = 0;
    for (size_t six = 0; six < kBoxes; ++six) {
      uint32_t group = 0;
      for (size_t i = 0; i < 6; ++i) group = group << 1 | (turned >> (56 - kRoundKeyBits[6 * six + i]) & 1);
      words[six % 2] = words[six % 2] << 8 | group;
    }
  }
}

void DesCryptBlock(const DesKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  StorePermuted(RunRounds(schedule, LoadPermuted(in)), out);
}

void DesCryptSalted(const DesKeySchedule& schedule, uint32_t salt, int times, const uint8_t* in,
                    uint8_t* out) {
  // Bit by bit behind the first four groups, whose partners lie two bytes lower in the same word.
  Expanded exchanged = {0, 0};
  for (uint32_t bit = 0; bit < 24; ++bit) {
    const uint32_t group = bit / 6, place = uint32_t{1} << (24 - 8 * (group / 2) + 5 - bit % 6);
    if (salt >> bit & 1) (group % 2 == 0 ? exchanged.odd : exchanged.even) |= place | place >> 16;
  }
  const auto exchange = [](uint32_t bits, uint32_t which) {
    return bits ^ ((bits ^ std::rotl(bits, 16)) & which);
  };
  Halves halves = LoadPermuted(in);
  for (; times > 0; --times)
    halves = RunRounds(schedule, halves, [&](Expanded bits) {
      return Expanded{exchange(bits.odd, exchanged.odd), exchange(bits.even, exchanged.even)};
    });
  StorePermuted(halves, out);
}

void TripleDesSetupKey(TripleDesKeySchedule& schedule, const uint8_t* key, DesDirection direction) {
  const bool encrypts = direction == DesDirection::kEncrypt;
  DesSetupKey(schedule[encrypts ? 0 : 2], key, direction);
  DesSetupKey(schedule[1], key + kDesKey, encrypts ? DesDirection::kDecrypt : DesDirection::kEncrypt);
  DesSetupKey(schedule[encrypts ? 2 : 0], key + 2 * kDesKey, direction);
}

void TripleDesCryptBlock(const TripleDesKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  Halves halves = LoadPermuted(in);
  for (const DesKeySchedule& part : schedule) halves = RunRounds(part, halves);
  StorePermuted(halves, out);
}

void TripleDesCbcDecrypt(uint8_t* data, size_t blocks, ByteView key, const uint8_t* iv) {
  uint8_t keys[3 * kDesKey] = {};
  std::copy_n(key.begin(), std::min(key.size(), sizeof keys), keys);
  if (key.size() <= kDesKey) std::copy_n(keys, kDesKey, keys + kDesKey);
  if (key.size() <= 2 * kDesKey) std::copy_n(keys, kDesKey, keys + 2 * kDesKey);
  TripleDesKeySchedule schedule;
  TripleDesSetupKey(schedule, keys, DesDirection::kDecrypt);

  auto previous = LoadLittle<uint64_t>(iv);
  for (; blocks > 0; --blocks, data += kDesBlock) {
    const auto encrypted = LoadLittle<uint64_t>(data);
    TripleDesCryptBlock(schedule, data, data);
    StoreLittle(data, LoadLittle<uint64_t>(data) ^ previous);
    previous = encrypted;
  }
  platform::WipeMemory(keys, sizeof keys);
  platform::WipeMemory(&schedule, sizeof schedule);
}

}  // namespace tarn::crypto
