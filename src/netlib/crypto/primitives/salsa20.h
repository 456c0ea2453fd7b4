// Salsa20's and XSalsa20's key stream, in blocks of 64 bytes.
//
//   SalsaState state;
//   if (int error = Salsa20Setup(state, key, nonce)) return error;
//   Salsa20Blocks(state, 20, stream, blocks);
//
// Salsa20 has keys of 16 or 32 bytes and nonces of 8, XSalsa20 keys of 32 and nonces of 24. A state tells the key
// stream to come: whoever holds one wipes it.
#pragma once

#include "netlib/base/bytes/byte_view.h"
#include "netlib/crypto/primitives/salsa_blocks.h"

namespace tarn::crypto {

[[nodiscard]] int Salsa20Setup(SalsaState& state, ByteView key, ByteView nonce);
[[nodiscard]] int XSalsa20Setup(SalsaState& state, ByteView key, ByteView nonce);

// The next blocks, each by 8, 12 or 20 rounds.
void Salsa20Blocks(SalsaState& state, int rounds, uint8_t* stream, size_t blocks);

}  // namespace tarn::crypto
