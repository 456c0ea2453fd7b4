// Bytes that nobody else may know: wiped when they go.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::tls {

struct TlsSecret : String {
  TlsSecret() { MakeSecure(); }
  using String::operator=;
};

}  // namespace tarn::tls
