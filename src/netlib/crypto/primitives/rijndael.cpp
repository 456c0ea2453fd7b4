/*
 * Runs Rijndael on a state of 4, 6 or 8 big-endian columns, with tables that join substitution and
 * mixing. The setup functions fix the columns and rounds, then expand the key; for decryption they
 * also turn the round keys into the form that RunBlock needs to go the other way with the same
 * loop. A schedule therefore works only in the direction it was set up for.
 */
#include "netlib/crypto/primitives/rijndael.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/aes_tables.h"

namespace tarn::crypto {

namespace {

constexpr size_t kMaxColumns = 8;

uint32_t SubstituteWord(uint32_t word) {
  const AesBytes& box = kAesTables.substitute;
  return uint32_t{box[word >> 24]} << 24 | uint32_t{box[word >> 16 & 0xFF]} << 16 |
         uint32_t{box[word >> 8 & 0xFF]} << 8 | box[word & 0xFF];
}

// The decrypt tables undo the substitution as well as the mixing, so substituting each byte first
// cancels that part and leaves the unmixing alone.
uint32_t UnmixColumn(uint32_t word) {
  const auto part = [&](size_t row) {
    return kAesTables.decrypt[row][kAesTables.substitute[word >> (24 - 8 * row) & 0xFF]];
  };
  return part(0) ^ part(1) ^ part(2) ^ part(3);
}

template <bool Encrypts>
void RunBlock(const RijndaelKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  static constexpr const AesWords& kMixed = Encrypts ? kAesTables.encrypt : kAesTables.decrypt;
  static constexpr const AesBytes& kLast = Encrypts ? kAesTables.substitute : kAesTables.restore;
  const size_t columns = schedule.columns;
  const size_t wide = columns == kMaxColumns ? 1 : 0;
  const size_t shifts[4] = {0, 1, 2 + wide, 3 + wide};  // of the state's rows

  const uint32_t* key = schedule.words.data();
  std::array<uint32_t, kMaxColumns> state, next;
  for (size_t i = 0; i < columns; ++i) state[i] = LoadBig<uint32_t>(in + 4 * i) ^ key[i];
  const auto round = [&](auto substitute) {
    key += columns;
    for (size_t i = 0; i < columns; ++i) {
      next[i] = key[i];
      for (size_t row = 0; row < 4; ++row) {
        // Decryption shifts the other way: with 6 columns, row 3 of column 5 comes from column 2
        // in encryption, and row 3 of column 2 from column 5 in decryption.
        const size_t from = (i + (Encrypts ? shifts[row] : columns - shifts[row])) % columns;
        next[i] ^= substitute(row, state[from] >> (24 - 8 * row) & 0xFF);
      }
    }
    // The new columns are gathered apart, since each one reads up to four columns of the old
    // state.
    state = next;
  };
  for (size_t i = 1; i < schedule.rounds; ++i)
    round([](size_t row, uint32_t byte) { return kMixed[row][byte]; });
  // The last round has no mixing, so it puts plain table bytes back into their rows.
  round([](size_t row, uint32_t byte) { return uint32_t{kLast[byte]} << (24 - 8 * row); });
  for (size_t i = 0; i < columns; ++i) StoreBig(out + 4 * i, state[i]);
}

}  // namespace

void RijndaelExpandKey(std::span<uint32_t> words, ByteView key) {
  const size_t key_words = key.size() / 4;
  for (size_t i = 0; i < key_words; ++i) words[i] = LoadBig<uint32_t>(&key[4 * i]);
  uint8_t round_constant = 1;
  for (size_t i = key_words; i < words.size(); ++i) {
    uint32_t change = words[i - 1];
    // Once per key length the word is turned, substituted and given a new constant; keys of 32
    // bytes get one more substitution halfway.
    if (i % key_words == 0) {
      change = SubstituteWord(std::rotl(change, 8)) ^ static_cast<uint32_t>(round_constant) << 24;
      round_constant = AesDouble(round_constant);
    } else if (key_words == 8 && i % key_words == 4) {
      change = SubstituteWord(change);
    }
    words[i] = words[i - key_words] ^ change;
  }
}

void RijndaelInvertKey(std::span<uint32_t> words, size_t columns) {
  for (size_t first = 0, last = words.size() - columns; first < last; first += columns, last -= columns)
    std::ranges::swap_ranges(words.subspan(first, columns), words.subspan(last, columns));
  // Decryption rounds add the key after unmixing the state, so the inner keys must be unmixed too.
  // The first and last keys meet a state that is not unmixed and stay as they are.
  const auto inner = words.subspan(columns, words.size() - 2 * columns);
  std::ranges::transform(inner, inner.begin(), UnmixColumn);
}

void RijndaelSetupEncryptKey(RijndaelKeySchedule& schedule, ByteView key, size_t block) {
  schedule.columns = block / 4;
  // The longer of key and block decides: 16 and 24 bytes give 12 rounds and 6 * 13 = 78 words. At
  // 32 bytes for both, 8 * 15 words fill the array.
  schedule.rounds = std::max(key.size(), block) / 4 + 6;
  RijndaelExpandKey(std::span(schedule.words).first(schedule.columns * (schedule.rounds + 1)), key);
}

void RijndaelSetupDecryptKey(RijndaelKeySchedule& schedule, ByteView key, size_t block) {
  RijndaelSetupEncryptKey(schedule, key, block);
  RijndaelInvertKey(std::span(schedule.words).first(schedule.columns * (schedule.rounds + 1)),
                    schedule.columns);
}

void RijndaelEncryptBlock(const RijndaelKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  RunBlock<true>(schedule, in, out);
}

void RijndaelDecryptBlock(const RijndaelKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  RunBlock<false>(schedule, in, out);
}

}  // namespace tarn::crypto
