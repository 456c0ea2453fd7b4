// The functions of platform/crypto that are looked up at run time, for the table in modules.cpp.
#pragma once

#include <span>

#include "platform/system/entry_point.h"

namespace tarn::platform {

std::span<const EntryPoint> Advapi32EntryPoints();
std::span<const EntryPoint> BcryptEntryPoints();
std::span<const EntryPoint> NcryptEntryPoints();

}  // namespace tarn::platform
