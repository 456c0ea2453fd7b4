#include "drvsuplib/misc/system_version.h"

#include <utility>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/ntdll.h"

namespace tarn {

namespace {

using Version = std::pair<uint32_t, uint32_t>;

constexpr Version kUnknown = {0, 0};

Version SystemVersionOrUnknown() {
  Version version = kUnknown;
  return DsGetSystemVersion(&version.first, &version.second) ? version : kUnknown;
}

bool IsOrLater(Version oldest) {
  return SystemVersionOrUnknown() >= oldest;
}

bool IsBefore(Version first_later) {
  Version version = SystemVersionOrUnknown();
  return version != kUnknown && version < first_later;
}

}  // namespace

bool DsGetSystemVersion(uint32_t* major, uint32_t* minor) {
  uint32_t build;
  *major = 0;
  NtdllGetNtVersionNumbers(major, minor, &build);
  if (*major != 0) return true;
  SystemVersion version;
  if (NtStatus status = NtdllGetVersion(&version)) {
    Fail(static_cast<int>(NtdllNtStatusToDosError(status)));
    DsLogCallFailure("RtlGetVersion");
    return false;
  }
  *major = version.major;
  *minor = version.minor;
  return true;
}

bool DsIsWindows2000() {
  return SystemVersionOrUnknown() == Version{5, 0};
}
bool DsIsWindowsXP() {
  return SystemVersionOrUnknown() == Version{5, 1};
}
bool DsIsWindowsXPOrGreater() {
  return IsOrLater({5, 1});
}
bool DsIsWindowsServer2003OrGreater() {
  return IsOrLater({5, 2});
}
bool DsIsWindowsVistaOrGreater() {
  return IsOrLater({6, 0});
}
bool DsIsWindowsVistaOrOlder() {
  return IsBefore({6, 1});
}
bool DsIsWindows7OrGreater() {
  return IsOrLater({6, 1});
}
bool DsIsWindows8OrGreater() {
  return IsOrLater({6, 2});
}
bool DsIsWindows81OrGreater() {
  return IsOrLater({6, 3});
}
bool DsIsWindows10OrGreater() {
  return IsOrLater({10, 0});
}
bool DsIsMajorVersionBelow7() {
  return IsBefore({7, 0});
}

}  // namespace tarn
