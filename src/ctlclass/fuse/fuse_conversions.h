// Results, permissions and flags of FUSE-style operations in the platform's terms, and back.
#pragma once

#include <cstdint>

#include "ctlclass/fuse/fuse_records.h"
#include "ctlclass/tarn/tarn_events.h"

namespace tarn {

// Results that have no counterpart pass unchanged.
int SystemErrorFromFuse(int result);

int32_t FuseFlagsFromAccess(int32_t desired_access);
// `attributes` are those of a create request, with the caller's hints in the upper bits.
int32_t FuseFlagsFromHints(int32_t attributes);
int32_t FuseModeForCreation(int32_t attributes);
uint32_t AttributesFromFuseMode(int32_t mode);

void InformationFromFuse(const FuseStat& stat, TarnEvents::Information* information);

}  // namespace tarn
