// The system's version and what it stands for. Every question is answered with no when it can't be read.
#pragma once

#include <cstdint>

namespace tarn {

[[nodiscard]] bool DsGetSystemVersion(uint32_t* major, uint32_t* minor);

bool DsIsWindows2000();
bool DsIsWindowsXP();
bool DsIsWindowsXPOrGreater();
bool DsIsWindowsServer2003OrGreater();
bool DsIsWindowsVistaOrGreater();
bool DsIsWindowsVistaOrOlder();
bool DsIsWindows7OrGreater();
bool DsIsWindows8OrGreater();
bool DsIsWindows81OrGreater();
bool DsIsWindows10OrGreater();
bool DsIsMajorVersionBelow7();

}  // namespace tarn
