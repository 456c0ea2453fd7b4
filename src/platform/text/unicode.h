// One character of a UTF-8 (RFC 3629) or UTF-16 text at a time.
#pragma once

#include <string_view>

namespace tarn::platform {

constexpr char32_t kInvalidCharacter = 0xFFFFFFFF;

// Takes a character from the front of a text that is not empty. What is none gives kInvalidCharacter and takes
// one byte: cut, broken and overlong sequences, and surrogates.
inline char32_t TakeUtf8(std::string_view* text) {
  auto byte = [&](size_t i) { return static_cast<unsigned char>((*text)[i]); };
  unsigned char first = byte(0);
  size_t length = first < 0x80   ? 1
                  : first < 0xC2 ? 0
                  : first < 0xE0 ? 2
                  : first < 0xF0 ? 3
                  : first < 0xF5 ? 4
                                 : 0;
  char32_t character = length == 1 ? first : first & (0x7F >> length);
  bool valid = length > 0 && length <= text->size();
  for (size_t i = 1; valid && i < length; ++i) {
    valid = (byte(i) & 0xC0) == 0x80;
    character = character << 6 | (byte(i) & 0x3F);
  }
  constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  valid = valid && character >= kSmallest[length] && character <= 0x10FFFF &&
          (character < 0xD800 || character > 0xDFFF);
  text->remove_prefix(valid ? length : 1);
  return valid ? character : kInvalidCharacter;
}

// The same for UTF-16, where only a lone surrogate is invalid.
inline char32_t TakeUtf16(std::u16string_view* text) {
  char32_t first = (*text)[0];
  text->remove_prefix(1);
  if (first < 0xD800 || first > 0xDFFF) return first;
  if (first > 0xDBFF || text->empty() || (*text)[0] < 0xDC00 || (*text)[0] > 0xDFFF) return kInvalidCharacter;
  char32_t second = (*text)[0];
  text->remove_prefix(1);
  return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
}

// Return how many bytes or units were written.
inline int EncodeUtf8(char32_t character, char (&bytes)[4]) {
  constexpr unsigned char kLead[] = {0, 0, 0xC0, 0xE0, 0xF0};
  int count = character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
  for (int i = count - 1; i > 0; --i, character >>= 6)
    bytes[i] = static_cast<char>(0x80 | (character & 0x3F));
  bytes[0] = static_cast<char>(kLead[count] | character);
  return count;
}

inline int EncodeUtf16(char32_t character, char16_t (&units)[2]) {
  if (character < 0x10000) {
    units[0] = static_cast<char16_t>(character);
    return 1;
  }
  units[0] = static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10));
  units[1] = static_cast<char16_t>(0xDC00 + ((character - 0x10000) & 0x3FF));
  return 2;
}

}  // namespace tarn::platform
