// Identifiers that are unique everywhere. In memory the first three fields are little-endian.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace tarn::platform {

using Guid = std::array<uint8_t, 16>;

Guid CoCreateGuid();

// The registry's form: 38 characters, upper case, in braces.
std::u16string StringFromGUID2(const Guid& guid);

}  // namespace tarn::platform
