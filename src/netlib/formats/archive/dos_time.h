// The packed date and time of MS-DOS archives: the time in the low 16 bits, the date in the high ones.
#pragma once

#include <cstdint>

#include "platform/clock/times.h"

namespace tarn::formats {

// The same wall clock as a FileTime, without a shift between zones. 0, or the platform's error for fields that are no
// date; a month or day of 0 counts as 1.
[[nodiscard]] int DosDateTimeToFileTime(uint32_t packed, platform::FileTime* time);

}  // namespace tarn::formats
