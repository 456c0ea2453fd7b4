// While it lives, the whole process runs with UseFIPSCompliantAPI.
#pragma once

#include "netlib/base/process_settings.h"

struct FipsMode {
  FipsMode() { tarn::ProcessSettings::use_fips_compliant_api = true; }
  ~FipsMode() { tarn::ProcessSettings::use_fips_compliant_api = false; }
  FipsMode(const FipsMode&) = delete;
  FipsMode& operator=(const FipsMode&) = delete;
};
