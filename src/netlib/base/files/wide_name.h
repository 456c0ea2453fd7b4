// For the functions on files: a narrow name on its way to the platform.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

// Calls a function with the UTF-16 form of a name; Error::kConversionFailed when it has none.
template <typename Call>
int WithWideName(const char* name, int code_page, Call call) {
  String wide;
  if (int error = wide.AssignUtf16FromCodePage(name, code_page)) return error;
  return call(wide.Utf16());
}

}  // namespace tarn
