// UTF-8 and UTF-16 as plain bytes (little-endian, for buffers of any alignment).
//
//   int count = 0;
//   if (!Utf8ToUtf16(buffer, &count, bytes, byte_count)) return Error::kConversionFailed;
//
// The output needs at most twice the input's length; without a buffer it is only measured. False for a text that
// is not valid (RFC 3629: also overlong forms and surrogates); the count then covers what came before.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

[[nodiscard]] bool Utf16ToUtf8(void* out, int* out_count, const void* utf16_bytes, int byte_count);
[[nodiscard]] bool Utf8ToUtf16(void* out, int* out_count, const void* utf8_bytes, int byte_count);

// Whether a name has characters beyond ASCII and is UTF-8; then `out` becomes its UTF-16 form, with terminator.
bool Utf8NameToUtf16(const char* text, ByteString& out);

}  // namespace tarn
