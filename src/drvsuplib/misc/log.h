// How the modules on the road to the driver report a failed step: as an entry of the machine's event log, when the
// product's switch is on. Reporting fails nobody: the calling thread's last error stays as it was.
//
//   if (!platform::DeviceIoControl(…)) return DsLogCallFailure("DeviceIoControl"), false;
#pragma once

#include <string>

#include "platform/system/event_log.h"

namespace tarn {

// Formatted as platform/text/format.h says; empty, without any work, while the switch is off.
std::string DsLogFormat(const char* format, ...);

// The place of the call is filled in by itself.
void DsLogWrite(platform::EventType type, const std::string& message, const char* file = __builtin_FILE(),
                int line = __builtin_LINE());
void DsLogError(int error, const char* file = __builtin_FILE(), int line = __builtin_LINE());

constexpr int kLastError = -1;
void DsLogCallFailure(const char* callee, int error = kLastError, const std::string& extra = {},
                      const char* caller = __builtin_FUNCTION(), const char* file = __builtin_FILE(),
                      int line = __builtin_LINE());

}  // namespace tarn
