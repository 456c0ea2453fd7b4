// The upper case of any language's letters, one character for one: "ß" stays, since its own would be two.
#pragma once

#include <string>
#include <string_view>

namespace tarn::platform {

std::u16string ToUpperCase(std::u16string_view text);

}  // namespace tarn::platform
