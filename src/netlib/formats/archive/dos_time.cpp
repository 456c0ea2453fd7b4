/*
 * Unpacks a 32-bit MS-DOS date and time by shift and mask, and leaves it to the platform's
 * conversion to judge the result.
 */
#include "netlib/formats/archive/dos_time.h"

#include <algorithm>

namespace tarn::formats {

int DosDateTimeToFileTime(uint32_t packed, platform::FileTime* time) {
  // Seconds are stored halved: 29 gives 58, while 30 gives 60 and wraps to 0.
  auto field = [packed](int shift, uint32_t mask) { return static_cast<int>(packed >> shift & mask); };
  constexpr int kFirstYear = 1980;
  return platform::SystemTimeToFileTime({.year = field(25, 127) + kFirstYear,
                                         .month = std::max(field(21, 15), 1),
                                         .day = std::max(field(16, 31), 1),
                                         .hour = field(11, 31),
                                         .minute = field(5, 63),
                                         .second = field(0, 31) * 2 % 60},
                                        time);
}

}  // namespace tarn::formats
