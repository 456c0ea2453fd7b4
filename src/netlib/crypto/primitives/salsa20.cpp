/*
 * Sets up Salsa20 states and turns them into key stream. The setup functions check the lengths
 * before they touch the state, then place constants, key, nonce and a zero counter among its 16
 * words. Salsa20Blocks hands the rounds and the counting to MakeSalsaBlocks, which leaves the
 * state at the next unused block.
 */
#include "netlib/crypto/primitives/salsa20.h"

#include "netlib/crypto/errors.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

constexpr size_t kConstants[4] = {0, 5, 10, 15};  // places among the state's words
constexpr size_t kKey = 1, kSecondKey = 11;
constexpr size_t kNonce = 6, kCounter = 8;

template <typename Word>
[[gnu::always_inline]] inline void MixQuarter(Word& a, Word& b, Word& c, Word& d) {
  b ^= TurnLeft(a + d, 7);
  c ^= TurnLeft(b + a, 9);
  d ^= TurnLeft(c + b, 13);
  a ^= TurnLeft(d + c, 18);
}

template <typename Words>
void RunRounds(Words& x, int rounds) {
  // One pass makes two rounds, first down the columns and then along the rows, so the number of
  // rounds must be even.
  for (int i = 0; i < rounds; i += 2) {
    MixQuarter(x[0], x[4], x[8], x[12]);
    MixQuarter(x[5], x[9], x[13], x[1]);
    MixQuarter(x[10], x[14], x[2], x[6]);
    MixQuarter(x[15], x[3], x[7], x[11]);
    MixQuarter(x[0], x[1], x[2], x[3]);
    MixQuarter(x[5], x[6], x[7], x[4]);
    MixQuarter(x[10], x[11], x[8], x[9]);
    MixQuarter(x[15], x[12], x[13], x[14]);
  }
}

void LoadWords(SalsaState& state, size_t place, ByteView bytes) {
  for (size_t i = 0; i < bytes.size() / 4; ++i) state[place + i] = LoadLittle<uint32_t>(&bytes[4 * i]);
}

void SetKey(SalsaState& state, ByteView key) {
  const ByteView constant = BytesOf(key.size() == 32 ? "expand 32-byte k" : "expand 16-byte k");
  for (size_t i = 0; i < 4; ++i) LoadWords(state, kConstants[i], constant.subspan(4 * i, 4));
  // A key of 16 bytes fills both places, since its first and last 16 bytes are the same.
  LoadWords(state, kKey, key.first(16));
  LoadWords(state, kSecondKey, key.last(16));
}

}  // namespace

int Salsa20Setup(SalsaState& state, ByteView key, ByteView nonce) {
  if (key.size() != 16 && key.size() != 32) return CryptoError::kStreamKeyLength;
  if (nonce.size() != 8) return CryptoError::kStreamNonceLength;
  SetKey(state, key);
  LoadWords(state, kNonce, nonce);
  state[kCounter] = state[kCounter + 1] = 0;
  return 0;
}

int XSalsa20Setup(SalsaState& state, ByteView key, ByteView nonce) {
  if (key.size() != 32) return CryptoError::kStreamKeyLength;
  if (nonce.size() != 24) return CryptoError::kStreamNonceLength;
  // The nonce's beginning makes a key of its own.
  SetKey(state, key);
  // 16 bytes of nonce fill words 6 to 9, the counter's place included.
  LoadWords(state, kNonce, nonce.first(16));
  RunRounds(state, 20);
  std::array<uint8_t, 32> made;
  // The new key is words 0, 5, 10, 15 and then 6 to 9, taken straight after the rounds without
  // adding the start state.
  for (size_t i = 0; i < 4; ++i) {
    StoreLittle(&made[4 * i], state[kConstants[i]]);
    StoreLittle(&made[16 + 4 * i], state[kNonce + i]);
  }
  const int error = Salsa20Setup(state, made, nonce.last(8));
  platform::WipeMemory(made.data(), made.size());
  return error;
}

void Salsa20Blocks(SalsaState& state, int rounds, uint8_t* stream, size_t blocks) {
  // The counter has 64 bits in two words: when the low one wraps from 0xFFFFFFFF to 0, the high
  // one goes up by 1.
  const auto count = [](SalsaState& words) { words[kCounter + 1] += ++words[kCounter] == 0 ? 1 : 0; };
  MakeSalsaBlocks(stream, blocks, state, count, [rounds](auto& words) { RunRounds(words, rounds); });
}

}  // namespace tarn::crypto
