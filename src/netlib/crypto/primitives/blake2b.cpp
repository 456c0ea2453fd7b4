/*
 * Hashes a message in blocks of 128 bytes. A start state holds the parameters and the key, and a
 * running state is set back to it by Finish. Update compresses a block only when more bytes
 * follow, because the last block has to be marked as such. Finish pads and compresses what is
 * held, so even an empty message goes through one compression. Blake2bLong hashes one digest into
 * the next and strings parts of them together.
 */
#include "netlib/crypto/primitives/blake2b.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/sha2.h"

namespace tarn::crypto {

namespace {

constexpr size_t kRounds = 12;

// In which order each round takes the message words (RFC 7693, 2.7); the last two rounds repeat the first two.
constexpr uint8_t kOrder[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
    {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4},
    {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13},
    {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11},
    {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5},
    {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0},
};

[[gnu::always_inline]] inline void Mix(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d, uint64_t x,
                                       uint64_t y) {
  a += b + x;
  d = std::rotr(d ^ a, 32);
  c += d;
  b = std::rotr(b ^ c, 24);
  a += b + y;
  d = std::rotr(d ^ a, 16);
  c += d;
  b = std::rotr(b ^ c, 63);
}

template <size_t Round>
[[gnu::always_inline]] inline void RunRound(uint64_t* v, const uint64_t* m) {
  constexpr auto& kWord = kOrder[Round % std::size(kOrder)];
  Mix(v[0], v[4], v[8], v[12], m[kWord[0]], m[kWord[1]]);
  Mix(v[1], v[5], v[9], v[13], m[kWord[2]], m[kWord[3]]);
  Mix(v[2], v[6], v[10], v[14], m[kWord[4]], m[kWord[5]]);
  Mix(v[3], v[7], v[11], v[15], m[kWord[6]], m[kWord[7]]);
  // The same on the diagonals, which carries what one column mixed into the others.
  Mix(v[0], v[5], v[10], v[15], m[kWord[8]], m[kWord[9]]);
  Mix(v[1], v[6], v[11], v[12], m[kWord[10]], m[kWord[11]]);
  Mix(v[2], v[7], v[8], v[13], m[kWord[12]], m[kWord[13]]);
  Mix(v[3], v[4], v[9], v[14], m[kWord[14]], m[kWord[15]]);
}

template <size_t... Round>
[[gnu::always_inline]] inline void RunRounds(uint64_t* v, const uint64_t* m, std::index_sequence<Round...>) {
  (RunRound<Round>(v, m), ...);
}

}  // namespace

Blake2b::Blake2b(size_t digest_size, const void* key, size_t key_length) : digest_size_(digest_size) {
  start_.words = sha2::Sha512::kStart;
  // Sizes go into the first word, so a short digest is not the beginning of a longer one: 32 bytes
  // without a key give 0x01010020, with a key of 32 bytes 0x01012020.
  start_.words[0] ^= 0x01010000 ^ key_length << 8 ^ digest_size;
  if (key_length > 0) {
    std::memcpy(start_.block.data(), key, key_length);
    // The key, padded with zeros, counts as a whole block. It is the last one if no message
    // follows.
    start_.held = kBlockSize;
  }
  state_ = start_;
}

void Blake2b::Compress(State& state, const uint8_t* block, size_t length, bool is_last) {
  state.length[0] += length;
  // A sum smaller than what was added has overflowed, so the upper word takes the carry.
  if (state.length[0] < length) ++state.length[1];
  uint64_t m[16], v[16];
  for (size_t i = 0; i < 16; ++i) m[i] = LoadLittle<uint64_t>(block + 8 * i);
  for (size_t i = 0; i < 8; ++i) {
    v[i] = state.words[i];
    v[i + 8] = sha2::Sha512::kStart[i];
  }
  v[12] ^= state.length[0];
  v[13] ^= state.length[1];
  if (is_last) v[14] = ~v[14];
  RunRounds(v, m, std::make_index_sequence<kRounds>());
  for (size_t i = 0; i < 8; ++i) state.words[i] ^= v[i] ^ v[i + 8];
}

void Blake2b::Update(const void* data, size_t length) {
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  while (length > 0) {
    if (state_.held == kBlockSize) {
      Compress(state_, state_.block.data(), kBlockSize, false);
      state_.held = 0;
    }
    // Strictly more than a block, so that something stays for Finish: of 256 bytes, 128 are
    // compressed here and 128 held.
    for (; state_.held == 0 && length > kBlockSize; bytes += kBlockSize, length -= kBlockSize)
      Compress(state_, bytes, kBlockSize, false);
    const size_t count = std::min(length, kBlockSize - state_.held);
    std::memcpy(&state_.block[state_.held], bytes, count);
    state_.held += count;
    bytes += count;
    length -= count;
  }
}

void Blake2b::Finish(uint8_t* digest) {
  std::fill(state_.block.begin() + state_.held, state_.block.end(), 0);
  // The length counts the held bytes alone, without the zeros behind them.
  Compress(state_, state_.block.data(), state_.held, true);
  for (size_t i = 0; i < digest_size_; ++i)
    digest[i] = static_cast<uint8_t>(state_.words[i / 8] >> i % 8 * 8);
  // The start state includes the key block, so the next message has the same key.
  state_ = start_;
}

Blake2bLong::Blake2bLong(uint32_t digest_size)
    : digest_size_(digest_size), first_(std::min<size_t>(digest_size, Blake2b::kMaxDigestSize)) {
  uint8_t length[sizeof digest_size];
  StoreLittle(length, digest_size);
  first_.Update(length, sizeof length);
}

void Blake2bLong::Finish(uint8_t* digest) {
  constexpr size_t kTaken = 32;  // of each digest but the last
  size_t rest = digest_size_;
  uint8_t link[Blake2b::kMaxDigestSize];
  first_.Finish(link);
  // For 100 bytes, two digests give 32 each and the third has the remaining 36. With 64 or fewer
  // left, the digest is used whole.
  while (rest > sizeof link) {
    std::memcpy(digest, link, kTaken);
    digest += kTaken;
    rest -= kTaken;
    Blake2b next(std::min(rest, sizeof link));
    // Update copies `link` into the block, so Finish may write over it.
    next.Update(link, sizeof link);
    next.Finish(link);
  }
  std::memcpy(digest, link, rest);
}

}  // namespace tarn::crypto
