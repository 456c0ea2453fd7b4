// How each entry of the traffic log begins: "[4096][2024/01/02 12:00:00] ".
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn {

class ComponentBase;

// The number is the logging object's address.
[[nodiscard]] int FormatLogTimestamp(int64_t number, ByteString& out, bool local_time);

// Adds an entry to the component's log file, if it has one.
[[nodiscard]] int WriteDebugLine(const ComponentBase& component, std::string_view text);

}  // namespace tarn
