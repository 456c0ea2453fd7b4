// What both kinds of header words are made of.
#pragma once

#include <algorithm>
#include <new>
#include <string>
#include <string_view>

#include "netlib/base/encoding/base64.h"
#include "netlib/base/encoding/equals_escapes.h"

namespace tarn::formats {

inline std::string ToBase64(std::string_view bytes) {
  String text;
  if (Base64Encode(text, bytes.data(), static_cast<int>(bytes.size())) != 0) throw std::bad_alloc();
  return std::string(text.View());
}

inline std::string FromBase64(std::string_view text) {
  String bytes(text);
  if (Base64Decode(bytes) != 0) throw std::bad_alloc();
  return std::string(bytes.View());
}

// A word's text where "_" is a blank and "=E9" a byte.
inline std::string FromQuoted(std::string_view text) {
  String bytes(text);
  std::replace(bytes.Data(), bytes.Data() + bytes.Length(), '_', ' ');
  if (UnescapeEqualsSigns(bytes) != 0) throw std::bad_alloc();
  return std::string(bytes.View());
}

inline bool IsAscii(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return (c & 0x80) == 0; });
}

constexpr bool IsHeaderBlank(char c) {
  return c == ' ' || c == '\t';
}

// Line breaks become blanks, so that a text can't add lines to a header.
inline std::string OnOneLine(std::string_view text) {
  std::string line(text);
  std::replace_if(
      line.begin(), line.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
  return line;
}

}  // namespace tarn::formats
