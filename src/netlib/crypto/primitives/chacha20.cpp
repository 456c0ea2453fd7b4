/*
 * Fills a state of 16 words with a constant, the key, a counter and the nonce, and makes key
 * stream from it. Setup must come first: it also works out how many blocks the counter allows, and
 * ChaCha20Blocks refuses to go beyond them, so that no stream repeats. Both return 0 on success.
 */
#include "netlib/crypto/primitives/chacha20.h"

#include "netlib/crypto/errors.h"

namespace tarn::crypto {

namespace {

constexpr int kRounds = 20;
constexpr size_t kCounter = 12;  // among the state's words

template <typename Word>
[[gnu::always_inline]] inline void MixQuarter(Word& a, Word& b, Word& c, Word& d) {
  a += b, d = TurnLeft(d ^ a, 16);
  c += d, b = TurnLeft(b ^ c, 12);
  a += b, d = TurnLeft(d ^ a, 8);
  c += d, b = TurnLeft(b ^ c, 7);
}

template <typename Words>
void RunRounds(Words& words) {
  auto& [a0, a1, a2, a3, b0, b1, b2, b3, c0, c1, c2, c3, d0, d1, d2, d3] = words;
  for (int i = 0; i < kRounds; i += 2) {
    MixQuarter(a0, b0, c0, d0);
    MixQuarter(a1, b1, c1, d1);
    MixQuarter(a2, b2, c2, d2);
    MixQuarter(a3, b3, c3, d3);
    // Now the diagonals, so that the columns affect each other.
    MixQuarter(a0, b1, c2, d3);
    MixQuarter(a1, b2, c3, d0);
    MixQuarter(a2, b3, c0, d1);
    MixQuarter(a3, b0, c1, d2);
  }
}

}  // namespace

int ChaCha20Setup(ChaCha20State& state, ByteView key, ByteView nonce, uint64_t counter) {
  // Both checks precede the first write, so an error leaves the state as it was.
  if (key.size() != 32) return CryptoError::kStreamKeyLength;
  if (nonce.size() != 8 && nonce.size() != 12) return CryptoError::kStreamNonceLength;
  SalsaState& words = state.words;
  const ByteView constant = BytesOf("expand 32-byte k");
  for (size_t i = 0; i < 4; ++i) words[i] = LoadLittle<uint32_t>(&constant[4 * i]);
  for (size_t i = 0; i < 8; ++i) words[4 + i] = LoadLittle<uint32_t>(&key[4 * i]);
  words[kCounter] = static_cast<uint32_t>(nonce.size() == 8 ? counter >> 32 : counter);
  words[kCounter + 1] = static_cast<uint32_t>(counter);  // or the long nonce's beginning
  const size_t nonce_words = nonce.size() / 4;
  // Must follow the counter: a nonce of 12 bytes fills words 13 to 15 and replaces word 13, one of
  // 8 fills only 14 and 15.
  for (size_t i = 0; i < nonce_words; ++i)
    words[words.size() - nonce_words + i] = LoadLittle<uint32_t>(&nonce[4 * i]);
  // Needs 64 bits, since a counter word of 0 leaves 2^32 blocks.
  state.blocks_left = (uint64_t{1} << 32) - words[kCounter];
  return 0;
}

int ChaCha20Blocks(ChaCha20State& state, uint8_t* stream, size_t blocks) {
  if (blocks > state.blocks_left) return CryptoError::kKeyStreamEnds;
  MakeSalsaBlocks(
      stream, blocks, state.words, [](SalsaState& words) { ++words[kCounter]; },
      [](auto& words) { RunRounds(words); });
  state.blocks_left -= blocks;
  return 0;
}

}  // namespace tarn::crypto
