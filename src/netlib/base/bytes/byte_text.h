// Bytes looked at as text; netlib/base/bytes/byte_view.h has the other way.
#pragma once

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

inline std::string_view TextOf(ByteView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace tarn
