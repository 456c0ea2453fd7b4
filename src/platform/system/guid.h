// Identifiers that are unique everywhere. In memory the first three fields are little-endian.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace tarn::platform {

using Guid = std::array<uint8_t, 16>;

Guid CoCreateGuid();

// The registry's form: 38 characters, upper case, in braces.
std::u16string StringFromGUID2(const Guid& guid);
bool CLSIDFromString(std::u16string_view text, Guid* guid);  // the same form, letters in either case

}  // namespace tarn::platform
