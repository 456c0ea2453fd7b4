// Blowfish, with keys of 4 to 56 bytes and blocks of 8, and the slow key schedule of bcrypt.
//
//   BlowfishState state;
//   BlowfishSetupKey(state, key);
//   BlowfishEncryptBlock(state, in, out);                          // may be the same place
//
// A state tells the key: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

constexpr size_t kBlowfishBlock = 8;

struct BlowfishState {
  std::array<uint32_t, 18> round_keys;
  std::array<std::array<uint32_t, 256>, 4> boxes;
};

void BlowfishSetupKey(BlowfishState& state, ByteView key);
void BlowfishEncryptBlock(const BlowfishState& state, const uint8_t* in, uint8_t* out);
void BlowfishDecryptBlock(const BlowfishState& state, const uint8_t* in, uint8_t* out);

// The same on a block's two words, and the parts of the key setup: from the start state, each expansion mixes in a key
// and, unless it is empty, a salt. Both are repeated as far as needed.
void BlowfishEncryptWords(const BlowfishState& state, uint32_t& left, uint32_t& right);
void BlowfishInitState(BlowfishState& state);
void BlowfishExpandState(BlowfishState& state, ByteView key, ByteView salt);

}  // namespace tarn::crypto
