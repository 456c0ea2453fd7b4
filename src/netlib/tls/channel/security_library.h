// The platform's security packages, and what its secure channel can do. Both are looked up at each call.
#pragma once

#include "platform/security/packages.h"

namespace tarn::tls {

// Null when the library, or one of its functions, is missing.
const platform::SecurityFunctions* LoadSecurityLibrary();

// By the platform's version. Without the first, TLS 1.3 is for the library's own engine alone.
bool PlatformHasTls13();
bool PlatformHasAlpn();

}  // namespace tarn::tls
