/*
 * Checks that packed DOS dates turn into file times read as UTC, and that impossible dates are
 * refused without touching the result.
 */
#include "netlib/formats/archive/dos_time.h"

#include <doctest/doctest.h>

#include "platform/errors.h"

using namespace tarn::formats;
using tarn::platform::FileTime;

TEST_CASE("packed dates become times with the same wall clock") {
  // Checks no ranges, so that it can also build dates that must be refused.
  auto pack = [](int year, int month, int day, int hour, int minute, int half_seconds) {
    return static_cast<uint32_t>((year - 1980) << 25 | month << 21 | day << 16 | hour << 11 | minute << 5 |
                                 half_seconds);
  };
  struct {
    uint32_t packed;
    int64_t unix_seconds;
  } cases[] = {
      {pack(2024, 2, 29, 23, 59, 29), 1709251198},
      {pack(2107, 12, 31, 0, 0, 30), 4354732800},
      {0, 315532800},
  };
  // 29 half seconds are 58 seconds. A count of 30 would be 60, but the expected time is still
  // midnight, so it counts as zero and doesn't carry. Packed 0 has month and day 0 and becomes 1
  // January 1980.
  for (auto& c : cases) {
    CAPTURE(c.packed);
    FileTime time = 0;
    REQUIRE(DosDateTimeToFileTime(c.packed, &time) == 0);
    CHECK(tarn::platform::UnixMillisFromFileTime(time) == c.unix_seconds * 1000);
  }
  FileTime untouched = 7;
  for (uint32_t refused :
       {pack(2023, 2, 29, 0, 0, 0), pack(2024, 13, 1, 0, 0, 0), pack(2024, 1, 1, 24, 0, 0)})
    CHECK(DosDateTimeToFileTime(refused, &untouched) == tarn::platform::SystemError::kInvalidParameter);
  CHECK(untouched == 7);
}
