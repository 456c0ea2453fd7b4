// Bytes that somebody else owns, as functions take them. A ByteString converts to it by itself.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace tarn {

using ByteView = std::span<const uint8_t>;

inline ByteView BytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

}  // namespace tarn
