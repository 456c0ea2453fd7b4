// Names in the driver's records: UTF-16 without a terminator, at any offset.
#pragma once

#include <string>
#include <string_view>

#include "netlib/base/bytes/endian.h"

namespace tarn {

inline void StoreText(uint8_t* to, std::u16string_view text) {
  for (char16_t unit : text) {
    StoreLittle(to, static_cast<uint16_t>(unit));
    to += sizeof unit;
  }
}

inline std::u16string LoadText(const uint8_t* from, size_t bytes) {
  std::u16string text(bytes / sizeof(char16_t), 0);
  for (char16_t& unit : text) {
    unit = LoadLittle<uint16_t>(from);
    from += sizeof unit;
  }
  return text;
}

}  // namespace tarn
