/*
 * Checks the conversion between dates and times, local time, and clocks that a test sets. At()
 * turns a date in UTC into the expected time. The zone and the manual clock count for the whole
 * process and only while their objects live, so each test holds them in its own scope.
 */
#include "platform/clock/times.h"

#include <doctest/doctest.h>

#include "platform/errors.h"
#include "platform/files/time_zone.h"

using namespace tarn::platform;

namespace {

// POSIX counts hours west of Greenwich, so -1 is one hour ahead of UTC. Summer time lasts from the
// last Sunday of March to the last of October.
constexpr const char* kBerlin = "CET-1CEST,M3.5.0,M10.5.0/3";

FileTime At(int year, int month, int day, int hour, int minute) {
  FileTime time = 0;
  REQUIRE(SystemTimeToFileTime({.year = year, .month = month, .day = day, .hour = hour, .minute = minute},
                               &time) == 0);
  return time;
}

}  // namespace

TEST_CASE("fields of a date become a time and come back") {
  CHECK(At(1601, 1, 1, 0, 0) == 0);
  CHECK(At(1970, 1, 1, 0, 0) == kUnixEpoch);
  SystemTime fields;
  // A unit is 100 ns, so this adds 58 seconds, 123 milliseconds and 4567 units, which are less
  // than a millisecond and get lost.
  CHECK(FileTimeToSystemTime(At(2024, 2, 29, 23, 59) + 58'123'4567, &fields) == 0);
  CHECK(fields.year == 2024);
  CHECK(fields.month == 2);
  CHECK(fields.day == 29);
  CHECK(fields.day_of_week == 4);
  CHECK(fields.hour == 23);
  CHECK(fields.minute == 59);
  CHECK(fields.second == 58);
  CHECK(fields.millisecond == 123);

  FileTime time = 7;
  for (SystemTime wrong :
       {SystemTime{.year = 2023, .month = 2, .day = 29}, SystemTime{.month = 13}, SystemTime{.year = 1600},
        SystemTime{.day = 0}, SystemTime{.hour = 24}, SystemTime{.minute = -1}, SystemTime{.second = 60},
        SystemTime{.millisecond = 1000}})
    CHECK(SystemTimeToFileTime(wrong, &time) == SystemError::kInvalidParameter);
  CHECK(time == 7);
}

TEST_CASE("local time follows the rules of the date, or the bias of today") {
  TimeZone berlin(kBerlin);
  ManualClock winter(At(2024, 1, 15, 12, 0));
  CHECK(GetTimeZoneBias() == -60);
  // This call applies the bias of the clock's date, not of the time given: noon in July becomes
  // 13:00, as it is January.
  FileTime summer_noon = At(2024, 7, 1, 12, 0), local = 0;
  CHECK(FileTimeToLocalFileTime(summer_noon, &local) == 0);
  CHECK(local == At(2024, 7, 1, 13, 0));

  // On 31 March 1:00 UTC is already 3:00. On 27 October 0:00 and 1:00 UTC are both 2:00, and the
  // way back picks the later, so 0:00 doesn't return.
  struct {
    int month, day, utc_hour, local_hour;
    bool comes_back;
  } cases[] = {
      {7, 1, 12, 14, true},  {1, 1, 12, 13, true}, {3, 31, 0, 1, true},  {3, 31, 1, 3, true},
      {10, 27, 0, 2, false}, {10, 27, 1, 2, true}, {10, 27, 2, 3, true},
  };
  for (auto& c : cases) {
    CAPTURE(c.utc_hour);
    SystemTime utc{.year = 2024, .month = c.month, .day = c.day, .hour = c.utc_hour}, there, back;
    CHECK(SystemTimeToTzSpecificLocalTime(utc, &there) == 0);
    CHECK(there.hour == c.local_hour);
    CHECK(TzSpecificLocalTimeToSystemTime(there, &back) == 0);
    CHECK((back.hour == c.utc_hour) == c.comes_back);
  }
  // The clocks skip 2:30 on this day. It is read as winter time, which gives 1:30 UTC.
  SystemTime left_out{.year = 2024, .month = 3, .day = 31, .hour = 2, .minute = 30}, utc;
  CHECK(TzSpecificLocalTimeToSystemTime(left_out, &utc) == 0);
  CHECK(utc.hour == 1);
}

TEST_CASE("a test moves both clocks by hand") {
  {
    ManualClock clock(At(2024, 1, 1, 0, 0), 5000);
    clock.Advance(61'000);
    CHECK(GetTickCount64() == 66'000);
    CHECK(GetSystemTime().minute == 1);
    CHECK(GetSystemTime().second == 1);
  }
  CHECK(GetSystemTime().year >= 2024);
}
