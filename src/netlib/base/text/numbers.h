// Numbers at the front of a text. Reading stops at the first character that does not belong; nothing read, or a
// null text, gives 0; what is too large wraps. Leading blanks are not passed over.
#pragma once

#include <cstdint>

namespace tarn {

int32_t StrToInt(const char* text);
int64_t StrToInt64(const char* text);
int32_t ParseHexInt(const char* text);  // without "0x"
int64_t ParseHex64(const char* text);

}  // namespace tarn
