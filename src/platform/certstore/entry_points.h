// The functions of crypt32.h, for the table in modules.cpp.
#pragma once

#include <span>

#include "platform/system/entry_point.h"

namespace tarn::platform {

std::span<const EntryPoint> Crypt32EntryPoints();

}  // namespace tarn::platform
