// Dates in the forms that protocols and files use: fields, milliseconds since 1970, the platform's FileTime, and the
// MS-DOS word of archives.
//
// Functions that can fail return 0 or the platform's error number. There are two kinds of local time, see
// platform/clock/times.h: "by date rules" means the rules that hold at the date itself.
#pragma once

#include <cstdint>

#include "netlib/base/text/string.h"
#include "platform/clock/times.h"

namespace tarn {

constexpr int kUnknownDay = -1;

struct DateFields {
  int year = 1970;
  int month = 1;
  int day = 1;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int millisecond = 0;
  int day_of_week = kUnknownDay;  // 0 is Sunday
  int zone_hours = 0;             // east of UTC; west of it both are negative
  int zone_minutes = 0;
};

int64_t GetUnixTimeMillis();
int64_t GetSystemTimeMillis();  // since 1601
DateFields GetUtcNowFields();

[[nodiscard]] int UnixMillisToDateFields(int64_t millis, DateFields* fields);
[[nodiscard]] int DateFieldsToUnixMillis(const DateFields& fields, int64_t* millis);

int64_t UnixMillisUtcToLocal(int64_t millis);  // by the bias of today, both
int64_t UnixMillisLocalToUtc(int64_t millis);

[[nodiscard]] int UtcFileTimeToLocal(platform::FileTime utc,
                                     platform::FileTime* local);  // by date rules, both
[[nodiscard]] int LocalFileTimeToUtc(platform::FileTime local, platform::FileTime* utc);

// By date rules or by the bias of today; false, and nothing has changed, for fields that are no date.
bool UtcFieldsToLocal(DateFields* fields, bool use_date_rules);

void GetLocalZoneOffset(int* hours, int* minutes);  // today

// Local time by date rules, in steps of 2 seconds. A time outside 1980 to 2107 gives 0, and so does a word that is no
// date; in one that is, a month or day of 0 counts as 1.
uint32_t UnixMillisToDosDateTime(int64_t millis);
int64_t DosDateTimeToUnixMillis(uint32_t dos_time);

[[nodiscard]] int FormatUnixTimeLocal(ByteString& out, int64_t unix_seconds);  // 02/29/2024 23:59:58

}  // namespace tarn
