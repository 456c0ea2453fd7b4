// UseFIPSCompliantAPI while it lives.
#pragma once

#include "netlib/base/process_settings.h"

struct FipsMode {
  FipsMode() { tarn::ProcessSettings::use_fips_compliant_api = true; }
  ~FipsMode() { tarn::ProcessSettings::use_fips_compliant_api = false; }
};
