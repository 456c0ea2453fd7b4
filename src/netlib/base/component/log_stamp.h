// How each entry of the traffic log begins: "[4096][2024/01/02 12:00:00] ".
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

// The number is the logging object's address.
[[nodiscard]] int FormatLogTimestamp(int64_t number, ByteString& out, bool local_time);

}  // namespace tarn
