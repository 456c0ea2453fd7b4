// The bytes that fill a message's last block, by the numbers of CipherPadding.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::crypto {

// Writes `count` pad bytes, at most 127; with kNone and unknown numbers none. Only random padding can fail.
[[nodiscard]] int ApplyBlockPadding(uint8_t* buffer, int count, int padding);

// Shortens `length` by the padding at the buffer's end; Error::kRefused when that can't be one. Only the last
// byte is looked at, and a 0 there removes nothing.
[[nodiscard]] int RemoveBlockPadding(const uint8_t* buffer, int* length, int padding);

// The same at the end of an output of which the last `ours` bytes belong to the message: zeros may reach back into earlier
// pieces, but no padding into what the caller had there before.
[[nodiscard]] int RemoveOutputPadding(ByteString& output, int64_t ours, int padding);

}  // namespace tarn::crypto
