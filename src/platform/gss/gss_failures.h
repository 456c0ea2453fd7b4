// Why a login by the GSS-API failed, as the security packages say it.
#pragma once

#include "platform/gss/gss_library.h"
#include "platform/security/packages.h"

namespace tarn::platform {

struct GssResult {
  OM_uint32 major = GSS_S_COMPLETE;
  OM_uint32 minor = 0;  // the mechanism's own number

  bool Failed() const { return GSS_ERROR(major) != 0; }
};

enum class GssStep {
  kPassword,        // credentials for a name and a password
  kOwnCredentials,  // those that the user has already
  kContext,
};

SecurityStatus StatusOfFailure(const GssResult& result, gss_OID mechanism, GssStep step);

}  // namespace tarn::platform
