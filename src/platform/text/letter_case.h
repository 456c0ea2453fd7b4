// The upper and lower case of any language's letters, one character for one: "ß" and "İ" stay, since their own would be two.
#pragma once

#include <string>
#include <string_view>

namespace tarn::platform {

std::u16string ToUpperCase(std::u16string_view text);
std::u16string ToLowerCase(std::u16string_view text);

// To compare names: what any volume may take for one letter is the same then, as "Σ", "σ" and "ς".
char16_t FoldCase(char16_t unit);
std::u16string FoldCase(std::u16string_view text);
bool DifferInCaseAtMost(std::u16string_view a, std::u16string_view b);

}  // namespace tarn::platform
