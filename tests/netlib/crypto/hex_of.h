// Bytes as a failed check should show them.
#pragma once

#include <string>

#include "netlib/base/bytes/byte_view.h"

inline std::string HexOf(tarn::ByteView bytes, size_t most = ~size_t{0}) {
  std::string hex;
  for (uint8_t byte : bytes.first(std::min(most, bytes.size())))
    for (int digit : {byte >> 4, byte & 15}) hex += "0123456789abcdef"[digit];
  return hex;
}
