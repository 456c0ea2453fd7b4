// Reading numbers and finding bytes, for what takes texts apart. The same in every locale.
#pragma once

#include <cstdint>
#include <string_view>

#include "netlib/base/text/text_helpers.h"

namespace tarn {

constexpr bool IsHexDigit(char c) {
  return HexDigitValue(c) >= 0;
}
constexpr bool IsSpaceChar(char c) {
  return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}

// Without the spaces at both ends; other white space stays.
constexpr std::string_view TrimSpaces(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

// Reads `width` digits, or with a width of 0 all that follow, and passes over them; a value that is too large
// becomes the largest. -1 for fewer digits, or for a leading zero when the width is 0; 0, and nothing is
// passed over, when there is no digit at all.
int ParseDecimalDigits(std::string_view* text, int width);

// A number such as "-1.5e3" behind any blanks. `end` is set behind it, or to the start when there is none.
double StringToDouble(const char* text, const char** end);

// The position of a pattern within the data; -1.
int FindBytes(const void* data, int data_length, const void* pattern, int pattern_length);

constexpr uint32_t ByteSwap32(uint32_t value) {
  return __builtin_bswap32(value);
}

}  // namespace tarn
