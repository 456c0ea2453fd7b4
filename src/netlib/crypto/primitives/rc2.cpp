/*
 * Encrypts and decrypts single blocks of four 16-bit words with a schedule of 64 words.
 * Rc2ExpandKey makes the schedule, which serves both directions. Each of the 16 mixing rounds uses
 * four schedule words in turn, while the two mashing rounds pick theirs by the data.
 */
#include "netlib/crypto/primitives/rc2.h"

#include <algorithm>
#include <bit>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

namespace {

constexpr uint8_t kPermutation[256] = {
#include "netlib/crypto/primitives/rc2_table.inc"
};
constexpr int kTurns[4] = {1, 2, 3, 5};
constexpr size_t kRounds = 16;

// A mashing round follows these mixing rounds.
constexpr bool IsMashed(size_t round) {
  return round == 4 || round == 10;
}

using Block = std::array<uint16_t, 4>;

Block LoadBlock(const uint8_t* in) {
  return {LoadLittle<uint16_t>(in), LoadLittle<uint16_t>(in + 2), LoadLittle<uint16_t>(in + 4),
          LoadLittle<uint16_t>(in + 6)};
}

void StoreBlock(const Block& block, uint8_t* out) {
  for (size_t i = 0; i < block.size(); ++i) StoreLittle(out + 2 * i, block[i]);
}

// What the other three words and the key add to a word. Indices count back from it.
uint16_t Mix(const Block& block, size_t i, uint16_t key) {
  // The bits of the word before choose between the other two: 0xFF00 over 0x1234 and 0xABCD gives
  // 0x1200 + 0x00CD = 0x12CD, to which the key is added.
  const uint16_t last = block[(i + 3) % 4];
  return static_cast<uint16_t>(key + (last & block[(i + 2) % 4]) + (~last & block[(i + 1) % 4]));
}

uint16_t Mash(const Block& block, size_t i, const Rc2KeySchedule& schedule) {
  return schedule[block[(i + 3) % 4] & 63];
}

}  // namespace

// The key needs at least one byte, since the stretching looks back at earlier bytes; bytes past
// 128 are ignored.
void Rc2ExpandKey(Rc2KeySchedule& schedule, ByteView key) {
  std::array<uint8_t, 128> bytes = {};
  const size_t length = std::min(key.size(), bytes.size());
  std::copy_n(key.begin(), length, bytes.begin());
  for (size_t i = length; i < bytes.size(); ++i)
    bytes[i] = kPermutation[(bytes[i - 1] + bytes[i - length]) & 0xFF];
  bytes[bytes.size() - length] = kPermutation[bytes[bytes.size() - length]];
  // This runs downwards because each byte depends on two later ones already replaced: for a key of
  // 5 bytes, byte 122 comes from bytes 123 and 127.
  for (size_t i = bytes.size() - length; i-- > 0;) bytes[i] = kPermutation[bytes[i + 1] ^ bytes[i + length]];
  for (size_t i = 0; i < schedule.size(); ++i) schedule[i] = LoadLittle<uint16_t>(&bytes[2 * i]);
}

void Rc2EncryptBlock(const Rc2KeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  Block block = LoadBlock(in);
  for (size_t round = 0; round < kRounds; ++round) {
    for (size_t i = 0; i < 4; ++i) {
      block[i] = static_cast<uint16_t>(block[i] + Mix(block, i, schedule[4 * round + i]));
      block[i] = std::rotl(block[i], kTurns[i]);
    }
    if (!IsMashed(round)) continue;
    for (size_t i = 0; i < 4; ++i) block[i] = static_cast<uint16_t>(block[i] + Mash(block, i, schedule));
  }
  StoreBlock(block, out);
}

// Undoes encryption in exact reverse: rounds, words and the operations within a step. Mix and Mash
// never read word i itself, so they give the same value here as in encryption, and subtracting it
// restores the word.
void Rc2DecryptBlock(const Rc2KeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  Block block = LoadBlock(in);
  for (size_t round = kRounds; round-- > 0;) {
    if (IsMashed(round))
      for (size_t i = 4; i-- > 0;) block[i] = static_cast<uint16_t>(block[i] - Mash(block, i, schedule));
    for (size_t i = 4; i-- > 0;) {
      block[i] = std::rotr(block[i], kTurns[i]);
      block[i] = static_cast<uint16_t>(block[i] - Mix(block, i, schedule[4 * round + i]));
    }
  }
  StoreBlock(block, out);
}

}  // namespace tarn::crypto
