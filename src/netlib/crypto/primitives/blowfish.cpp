/*
 * Runs a Feistel cipher of 16 rounds whose round keys and boxes depend on the key. The setup
 * copies the start state, XORs the key into the round keys, then replaces round keys and boxes by
 * encrypting with the very state it is filling. Decryption takes the round keys backwards and
 * needs no inverse of Mix.
 */
#include "netlib/crypto/primitives/blowfish.h"

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

namespace {

// The digits of pi behind the point.
constexpr BlowfishState kStart = {
#include "netlib/crypto/primitives/blowfish_tables.inc"
};

constexpr size_t kRounds = 16;

// The next four bytes of a text that is repeated without end.
class EndlessWords {
 public:
  // `bytes` must not be empty, since the place is taken modulo its size. The bytes 1, 2, 3 give
  // 0x01020301, then 0x02030102.
  explicit EndlessWords(ByteView bytes) : bytes_(bytes) {}

  uint32_t Next() {
    uint32_t word = 0;
    for (int i = 0; i < 4; ++i) {
      word = word << 8 | bytes_[at_];
      at_ = (at_ + 1) % bytes_.size();
    }
    return word;
  }

 private:
  ByteView bytes_;
  size_t at_ = 0;
};

uint32_t Mix(const BlowfishState& state, uint32_t half) {
  const auto& boxes = state.boxes;
  return ((boxes[0][half >> 24] + boxes[1][half >> 16 & 0xFF]) ^ boxes[2][half >> 8 & 0xFF]) +
         boxes[3][half & 0xFF];
}

}  // namespace

void BlowfishEncryptWords(const BlowfishState& state, uint32_t& left, uint32_t& right) {
  const auto& keys = state.round_keys;
  uint32_t a = left, b = right;
  // Two rounds a pass with the halves in turn save an exchange after each round.
  for (size_t i = 0; i < kRounds; i += 2) {
    a ^= keys[i];
    b ^= Mix(state, a) ^ keys[i + 1];
    a ^= Mix(state, b);
  }
  left = b ^ keys[kRounds + 1];
  right = a ^ keys[kRounds];
}

void BlowfishInitState(BlowfishState& state) {
  state = kStart;
}

void BlowfishExpandState(BlowfishState& state, ByteView key, ByteView salt) {
  EndlessWords key_words(key), salt_words(salt);
  for (uint32_t& word : state.round_keys) word ^= key_words.Next();
  uint32_t left = 0, right = 0;
  // The halves and the place in the salt carry over from one fill to the next. Each result changes
  // the encryptions after it, so the order is fixed: 9 for the round keys, then 128 for each box.
  const auto fill = [&](auto& words) {
    for (size_t i = 0; i < words.size(); i += 2) {
      if (!salt.empty()) {
        left ^= salt_words.Next();
        right ^= salt_words.Next();
      }
      BlowfishEncryptWords(state, left, right);
      words[i] = left;
      words[i + 1] = right;
    }
  };
  fill(state.round_keys);
  for (auto& box : state.boxes) fill(box);
}

void BlowfishSetupKey(BlowfishState& state, ByteView key) {
  BlowfishInitState(state);
  BlowfishExpandState(state, key, {});
}

void BlowfishEncryptBlock(const BlowfishState& state, const uint8_t* in, uint8_t* out) {
  auto left = LoadBig<uint32_t>(in), right = LoadBig<uint32_t>(in + 4);
  BlowfishEncryptWords(state, left, right);
  StoreBig(out, left);
  StoreBig(out + 4, right);
}

void BlowfishDecryptBlock(const BlowfishState& state, const uint8_t* in, uint8_t* out) {
  const auto& keys = state.round_keys;
  auto a = LoadBig<uint32_t>(in), b = LoadBig<uint32_t>(in + 4);
  // Uses keys 17 down to 2; the output takes 0 and 1.
  for (size_t i = kRounds + 1; i > 1; i -= 2) {
    a ^= keys[i];
    b ^= Mix(state, a) ^ keys[i - 1];
    a ^= Mix(state, b);
  }
  StoreBig(out, b ^ keys[0]);
  StoreBig(out + 4, a ^ keys[1]);
}

}  // namespace tarn::crypto
