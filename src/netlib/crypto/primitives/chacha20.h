// ChaCha20's key stream (RFC 8439), in blocks of 64 bytes.
//
//   ChaCha20State state;
//   if (int error = ChaCha20Setup(state, key, nonce, 0)) return error;
//   if (int error = ChaCha20Blocks(state, stream, blocks)) return error;
//
// The key has 32 bytes, the nonce 12, or 8 for the form that was published first. A state tells the key stream to come:
// whoever holds one wipes it.
#pragma once

#include "netlib/base/bytes/byte_view.h"
#include "netlib/crypto/primitives/salsa_blocks.h"

namespace tarn::crypto {

struct ChaCha20State {
  SalsaState words;
  uint64_t blocks_left = 0;  // until the counter begins again
};

// The counter of the first block has 32 bits; with the short nonce 64, of which the higher ones stand in front and
// are what counts on.
[[nodiscard]] int ChaCha20Setup(ChaCha20State& state, ByteView key, ByteView nonce, uint64_t counter);

// The next blocks. CryptoError::kKeyStreamEnds, and nothing is made, when fewer are left.
[[nodiscard]] int ChaCha20Blocks(ChaCha20State& state, uint8_t* stream, size_t blocks);

}  // namespace tarn::crypto
