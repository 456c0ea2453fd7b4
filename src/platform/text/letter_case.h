// The upper and lower case of any language's letters, one character for one: "ß" and "İ" stay, since their own would be two.
#pragma once

#include <string>
#include <string_view>

namespace tarn::platform {

std::u16string ToUpperCase(std::u16string_view text);
std::u16string ToLowerCase(std::u16string_view text);

}  // namespace tarn::platform
