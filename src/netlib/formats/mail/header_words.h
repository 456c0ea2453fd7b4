// Text beyond ASCII in mail headers travels as encoded words (RFC 2047): "=?UTF-8?B?w6k=?=". Pure functions.
#pragma once

#include <string>
#include <string_view>

namespace tarn::formats {

constexpr int kKeepCharset = -1;

// The header's value with its encoded words as text of the code page. A word that is none stays, and one whose charset
// is unknown or not what its bytes are gives its bytes, as all words do for kKeepCharset.
std::string DecodeHeaderWords(std::string_view text, int target_code_page);
// The same for a value as it came, on several lines.
std::string UnfoldAndDecodeHeader(std::string_view text, int target_code_page);

// The text in words of at most `chunk` bytes each, on lines of their own; for 0 they fit lines of 76 characters.
// Without a charset the text stays.
std::string EncodeBWords(std::string_view text, const std::string& charset, int chunk);

// Breaks each line at its first blank from character `line_length` on; 0 leaves the text as it is. Line breaks that
// were in it become blanks.
std::string FoldHeader(std::string_view text, int line_length);
// The same, with what is not ASCII in encoded words; `chunk` holds for the last of them.
std::string FoldAndEncodeHeader(std::string_view text, int line_length, const std::string& charset,
                                int chunk = 0);

}  // namespace tarn::formats
