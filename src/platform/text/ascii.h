// Case in names and keywords: folding touches A to Z only, whatever the locale.
#pragma once

#include <algorithm>
#include <string_view>

namespace tarn::platform {

constexpr char ToLowerAscii(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
constexpr char ToUpperAscii(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}
constexpr char16_t ToLowerAscii(char16_t c) {
  return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 32) : c;
}
constexpr char16_t SwapCaseAscii(char16_t c) {
  return ToLowerAscii(c) >= u'a' && ToLowerAscii(c) <= u'z' ? static_cast<char16_t>(c ^ 0x20) : c;
}

template <typename Unit>
constexpr bool EqualsIgnoreCase(std::basic_string_view<Unit> a, std::basic_string_view<Unit> b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](Unit x, Unit y) { return ToLowerAscii(x) == ToLowerAscii(y); });
}
constexpr bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
  return EqualsIgnoreCase<char>(a, b);
}
constexpr bool EqualsIgnoreCase(std::u16string_view a, std::u16string_view b) {
  return EqualsIgnoreCase<char16_t>(a, b);
}
constexpr bool StartsWithIgnoreCase(std::u16string_view text, std::u16string_view start) {
  return EqualsIgnoreCase(text.substr(0, start.size()), start);
}

}  // namespace tarn::platform
