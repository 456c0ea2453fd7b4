// Small integers as ASN.1 writes them: a tag, a length, and the fewest big-endian bytes that keep value and sign.
#pragma once

#include <cstdint>

#include "netlib/base/text/string.h"

namespace tarn {

[[nodiscard]] int AppendTagLengthInt(ByteString& out, int32_t value, uint8_t tag);
[[nodiscard]] int AppendTagLengthUInt(ByteString& out, uint32_t value, uint8_t tag);

}  // namespace tarn
