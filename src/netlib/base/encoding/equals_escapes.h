// Bytes written as "=" and two hexadecimal digits, as in the "Q" words of mail headers (RFC 2047).
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

// In place: "a=3Db" becomes "a=b". An "=" before anything else stays, with the character behind it; one at the end
// goes. 0 or the string's error.
[[nodiscard]] int UnescapeEqualsSigns(ByteString& text);

}  // namespace tarn
