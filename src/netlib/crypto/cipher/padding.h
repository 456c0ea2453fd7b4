// The bytes that fill a message's last block, by the numbers of CipherPadding.
#pragma once

#include <cstdint>

namespace tarn::crypto {

// Writes `count` pad bytes, at most 127; with kNone and unknown numbers none. Only random padding can fail.
[[nodiscard]] int ApplyBlockPadding(uint8_t* buffer, int count, int padding);

// Shortens `length` by the padding at the buffer's end; Error::kRefused when that can't be one. Only the last
// byte is looked at, and a 0 there removes nothing.
[[nodiscard]] int RemoveBlockPadding(const uint8_t* buffer, int* length, int padding);

}  // namespace tarn::crypto
