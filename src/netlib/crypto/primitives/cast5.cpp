/*
 * Runs a Feistel cipher of 12 or 16 rounds, each with a mask of 32 bits and a turn of 5. The key
 * setup stirs 16 work bytes through four boxes and draws the masks from them, then goes on from
 * the same bytes to draw the turns. Encryption and decryption share one loop and differ only in
 * the order of the rounds.
 */
#include "netlib/crypto/primitives/cast5.h"

#include <algorithm>
#include <bit>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn::crypto {

namespace {

constexpr uint32_t kBoxes[8][256] = {
#include "netlib/crypto/primitives/cast5_tables.inc"
};
constexpr const uint32_t (*kKeyBoxes)[256] = kBoxes + 4;  // the last four only make keys

constexpr size_t kShortKey = 10;
using KeyBytes = std::array<uint8_t, 16>;

// For each subkey the bytes of the work block that go through the four key boxes, and a fifth that goes through one
// of them once more.
constexpr const char* kSubkeyBytes[16] = {"89762", "AB546", "CD329", "EF10C", "32CD8", "10EFD",
                                          "76893", "54AB7", "32CD9", "10EFC", "76892", "54AB6",
                                          "89763", "AB547", "CD328", "EF10D"};

// One step of the key schedule. The standard's other kind of step is the same on exchanged halves.
KeyBytes Step(const KeyBytes& x) {
  // Each word of `z` picks the box entries for the next one, so the four calls must keep their
  // order. `x` is read until the last, which is why the result has an array of its own.
  KeyBytes z;
  const auto set = [&](size_t to, size_t from, const KeyBytes& by, size_t a, size_t b, size_t c, size_t d,
                       uint32_t extra) {
    StoreBig(&z[to], LoadBig<uint32_t>(&x[from]) ^ kKeyBoxes[0][by[a]] ^ kKeyBoxes[1][by[b]] ^
                         kKeyBoxes[2][by[c]] ^ kKeyBoxes[3][by[d]] ^ extra);
  };
  set(0, 0, x, 13, 15, 12, 14, kKeyBoxes[2][x[8]]);
  set(4, 8, z, 0, 2, 1, 3, kKeyBoxes[3][x[10]]);
  set(8, 12, z, 7, 6, 5, 4, kKeyBoxes[0][x[9]]);
  set(12, 4, z, 10, 9, 11, 8, kKeyBoxes[1][x[11]]);
  return z;
}

void MakeSubkeys(KeyBytes& work, std::array<uint32_t, 16>& subkeys) {
  for (size_t i = 0; i < subkeys.size(); ++i) {
    if (i % 4 == 0) {
      // Subkeys 4 and 12 begin with the other kind of step, which the exchange of halves turns
      // into this one.
      if (i % 8 == 4) std::rotate(work.begin(), work.begin() + 8, work.end());
      work = Step(work);
    }
    const auto byte = [&](size_t place) {
      return work[static_cast<size_t>(HexDigitValue(kSubkeyBytes[i][place]))];
    };
    // For subkey 0, "89762" sends bytes 8, 9, 7 and 6 through key boxes 0 to 3, and byte 2 through
    // box 0 again.
    subkeys[i] = kKeyBoxes[i % 4][byte(4)];
    for (size_t box = 0; box < 4; ++box) subkeys[i] ^= kKeyBoxes[box][byte(box)];
  }
}

uint32_t Mix(const Cast5KeySchedule& schedule, size_t round, uint32_t half) {
  const uint32_t mask = schedule.masks[round];
  const int turn = schedule.turns[round];
  const auto box = [](size_t i, uint32_t word) { return kBoxes[i][word >> (24 - 8 * i) & 0xFF]; };
  // The kind goes with the subkey's number and not with the order of running, so decryption meets
  // the same kinds backwards: with 12 rounds it begins at 11, the default case.
  switch (round % 3) {
    case 0: {
      const uint32_t word = std::rotl(mask + half, turn);
      return ((box(0, word) ^ box(1, word)) - box(2, word)) + box(3, word);
    }
    case 1: {
      const uint32_t word = std::rotl(mask ^ half, turn);
      return ((box(0, word) - box(1, word)) + box(2, word)) ^ box(3, word);
    }
    default: {
      const uint32_t word = std::rotl(mask - half, turn);
      return ((box(0, word) + box(1, word)) ^ box(2, word)) - box(3, word);
    }
  }
}

template <bool Encrypts>
void RunBlock(const Cast5KeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  auto left = LoadBig<uint32_t>(in), right = LoadBig<uint32_t>(in + 4);
  for (size_t i = 0; i < schedule.rounds; ++i) {
    left ^= Mix(schedule, Encrypts ? i : schedule.rounds - 1 - i, right);
    std::swap(left, right);
  }
  // Writing the halves crossed undoes the last exchange. Without that the same loop could not
  // decrypt.
  StoreBig(out, right);
  StoreBig(out + 4, left);
}

}  // namespace

void Cast5SetupKey(Cast5KeySchedule& schedule, ByteView key) {
  KeyBytes work = {};
  // The key may have at most 16 bytes, the size of `work`; zeros fill up a shorter one.
  std::ranges::copy(key, work.begin());
  MakeSubkeys(work, schedule.masks);
  std::array<uint32_t, 16> turns;
  // `work` still holds what the masks left in it, so this call must come second.
  MakeSubkeys(work, turns);
  std::ranges::transform(turns, schedule.turns.begin(),
                         [](uint32_t turn) { return static_cast<uint8_t>(turn & 31); });
  // With 12 rounds the last four masks and turns stay unused.
  schedule.rounds = key.size() <= kShortKey ? 12 : 16;
}

void Cast5EncryptBlock(const Cast5KeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  RunBlock<true>(schedule, in, out);
}

void Cast5DecryptBlock(const Cast5KeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  RunBlock<false>(schedule, in, out);
}

}  // namespace tarn::crypto
