// Japanese mail text between Shift_JIS, in which programs keep it, and ISO-2022-JP, in which it travels.
//
// Both append the other form of a terminated text. Half-width katakana, which ISO-2022-JP lacks, become
// full-width; half a character at the end of the text or of a line is dropped.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

[[nodiscard]] int SjisToJis(ByteString& out, const char* sjis_text);
[[nodiscard]] int JisToSjis(ByteString& out, const char* jis_text);

}  // namespace tarn
