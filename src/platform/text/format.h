// The platform's printf-like formatter. It differs from the C library's: "l" means 32 bits, "I64" means 64,
// %S and %C take UTF-16, there is no floating point, and the text ends at kFormatCapacity - 1 bytes.
//
// Directives: %[-#0][width][.precision][h|l|I64] and one of d i u x X p c C s S; "%%" gives one percent sign.
#pragma once

#include <cstdarg>

namespace tarn::platform {

constexpr int kFormatCapacity = 1024;

// Writes a terminated text and returns its length. A null text argument counts as empty.
int FormatText(char (&out)[kFormatCapacity], const char* format, va_list arguments);

}  // namespace tarn::platform
