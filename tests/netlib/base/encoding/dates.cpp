/*
 * Compares date conversions with the C library over some 250 years, then fixes the zone and the
 * clock to tell two kinds of local time apart: one shifts by the bias in force now, the other by
 * the rules for the date being converted. MS-DOS times are tested in the same setting.
 */
#include "netlib/base/encoding/dates.h"

#include <doctest/doctest.h>

#include <ctime>

#include "platform/errors.h"
#include "platform/files/time_zone.h"

using namespace tarn;
using platform::FileTimeFromUnixMillis;

namespace {

// One hour east of Greenwich, two from the last Sunday of March to the last Sunday of October.
constexpr const char* kBerlin = "CET-1CEST,M3.5.0,M10.5.0/3";
constexpr int64_t kWinter = 1'705'320'000'000;  // 2024-01-15 12:00 UTC
constexpr int64_t kSummer = 1'719'835'200'000;  // 2024-07-01 12:00 UTC
constexpr int64_t kHour = 3'600'000;

}  // namespace

TEST_CASE("dates agree with the C library, in UTC and in local time") {
  platform::TimeZone berlin(kBerlin);
  // The step is about 116 days but no whole number of minutes, so the time of day changes from
  // sample to sample.
  for (int64_t seconds = -2'000'000'000; seconds < 6'000'000'000; seconds += 9'999'991) {
    time_t moment = seconds;
    tm utc{}, local{};
    gmtime_r(&moment, &utc);
    localtime_r(&moment, &local);
    DateFields fields;
    int64_t millis = 0;
    REQUIRE(UnixMillisToDateFields(seconds * 1000 + 7, &fields) == 0);
    REQUIRE(fields.year == utc.tm_year + 1900);
    REQUIRE(fields.month == utc.tm_mon + 1);
    REQUIRE(fields.day == utc.tm_mday);
    REQUIRE(fields.day_of_week == utc.tm_wday);
    REQUIRE(DateFieldsToUnixMillis(fields, &millis) == 0);
    REQUIRE(millis == seconds * 1000 + 7);
    // This changes the fields in place, so the UTC checks and the way back to milliseconds must
    // come first.
    REQUIRE(UtcFieldsToLocal(&fields, true));
    REQUIRE(fields.hour == local.tm_hour);
    REQUIRE(fields.day == local.tm_mday);
    char text[32];
    strftime(text, sizeof text, "%m/%d/%Y %H:%M:%S", &local);
    String out;
    REQUIRE(FormatUnixTimeLocal(out, seconds) == 0);
    REQUIRE(out == text);
  }
  DateFields fields;
  // The last value is one millisecond before 1601, where Windows file times begin.
  for (int64_t outside : {INT64_MIN, INT64_MAX, int64_t{-11'644'473'600'001}})
    CHECK(UnixMillisToDateFields(outside, &fields) == platform::SystemError::kInvalidParameter);
}

TEST_CASE("today's bias and the rules of the date differ in summer") {
  platform::TimeZone berlin(kBerlin);
  platform::ManualClock winter(FileTimeFromUnixMillis(kWinter));
  // The clock stands in January, so a July moment moves by one hour only. The file time functions
  // below move it by two, from 12:00 to 14:00.
  CHECK(UnixMillisUtcToLocal(kSummer) == kSummer + kHour);
  CHECK(UnixMillisLocalToUtc(kSummer) == kSummer - kHour);
  platform::FileTime local = 0, utc = 0;
  // The extra 1234 units of 100 ns are less than a millisecond and must survive both ways.
  CHECK(UtcFileTimeToLocal(FileTimeFromUnixMillis(kSummer) + 1234, &local) == 0);
  CHECK(local == FileTimeFromUnixMillis(kSummer + 2 * kHour) + 1234);
  CHECK(LocalFileTimeToUtc(local, &utc) == 0);
  CHECK(utc == FileTimeFromUnixMillis(kSummer) + 1234);
  CHECK(GetUnixTimeMillis() == kWinter);
  CHECK(GetUtcNowFields().day == 15);

  int hours = 0, minutes = 0;
  platform::TimeZone newfoundland("NST3:30");
  GetLocalZoneOffset(&hours, &minutes);
  CHECK(hours == -3);
  CHECK(minutes == -30);
}

TEST_CASE("MS-DOS times are local, even seconds from 1980 on") {
  platform::TimeZone berlin(kBerlin);
  platform::ManualClock winter(FileTimeFromUnixMillis(kWinter));
  // Seconds are stored halved: 59 becomes 29 and comes back as 58.
  uint32_t word = UnixMillisToDosDateTime(kSummer + 59'999);
  CHECK(word == ((2024u - 1980) << 25 | 7u << 21 | 1u << 16 | 14u << 11 | 0u << 5 | 29u));
  CHECK(DosDateTimeToUnixMillis(word) == kSummer + 58'000);
  CHECK(UnixMillisToDosDateTime(300'000'000'000) == 0);    // 1979
  // Seven bits for the year end at 1980 + 127 = 2107.
  CHECK(UnixMillisToDosDateTime(4'400'000'000'000) == 0);  // 2109
  // Month and day zero are read as the first of January 1980, local time.
  CHECK(DosDateTimeToUnixMillis(0) == 315'532'800'000 - kHour);
  CHECK(DosDateTimeToUnixMillis(15u << 21) == 0);  // a fifteenth month
}
