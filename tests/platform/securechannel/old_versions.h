// A machine whose configuration lets programs use old versions of TLS, for the whole test program: libssl reads it once.
#pragma once

#include <cstdlib>
#include <string>

namespace tarn::platform {

inline const bool allows_old_versions = [] {
  const char* source = getenv("TARN_SOURCE_DIR");
  if (source == nullptr) return false;
  return setenv("OPENSSL_CONF", (std::string(source) + "/tests/platform/securechannel/openssl.cnf").c_str(),
                1) == 0;
}();

}  // namespace tarn::platform
