#include "netlib/base/encoding/dates.h"

#include <algorithm>

namespace tarn {

namespace {

using platform::FileTime;
using platform::SystemTime;

SystemTime ToSystemTime(const DateFields& fields) {
  return {.year = fields.year,
          .month = fields.month,
          .day_of_week = 0,
          .day = fields.day,
          .hour = fields.hour,
          .minute = fields.minute,
          .second = fields.second,
          .millisecond = fields.millisecond};
}

void Store(const SystemTime& time, DateFields* fields) {
  fields->year = time.year;
  fields->month = time.month;
  fields->day = time.day;
  fields->hour = time.hour;
  fields->minute = time.minute;
  fields->second = time.second;
  fields->millisecond = time.millisecond;
  fields->day_of_week = time.day_of_week;
}

// Shifts by a rule for dates, which knows no parts of milliseconds.
int ShiftByRule(FileTime time, int (*rule)(const SystemTime&, SystemTime*), FileTime* shifted) {
  SystemTime fields;
  FileTime whole = 0;
  if (int error = platform::FileTimeToSystemTime(time, &fields)) return error;
  if (int error = rule(fields, &fields)) return error;
  if (int error = platform::SystemTimeToFileTime(fields, &whole)) return error;
  *shifted = whole + time % platform::kFileTimePerMillisecond;
  return 0;
}

constexpr int64_t kMillisPerMinute = 60'000;

// A field of the MS-DOS word.
struct DosField {
  int shift;
  int bits;
  uint32_t Put(int value) const { return static_cast<uint32_t>(value) << shift; }
  int Get(uint32_t word) const { return static_cast<int>(word >> shift & ((1u << bits) - 1)); }
};
constexpr DosField kYear{25, 7}, kMonth{21, 4}, kDay{16, 5}, kHour{11, 5}, kMinute{5, 6}, kSecond{0, 5};
constexpr int kFirstDosYear = 1980, kLastDosYear = 2107;

}  // namespace

int64_t GetUnixTimeMillis() {
  return platform::UnixMillisFromFileTime(platform::GetSystemTimeAsFileTime());
}

int64_t GetSystemTimeMillis() {
  return static_cast<int64_t>(platform::GetSystemTimeAsFileTime() / platform::kFileTimePerMillisecond);
}

DateFields GetUtcNowFields() {
  DateFields fields;
  Store(platform::GetSystemTime(), &fields);
  return fields;
}

int UnixMillisToDateFields(int64_t millis, DateFields* fields) {
  SystemTime time;
  if (int error = platform::FileTimeToSystemTime(platform::FileTimeFromUnixMillis(millis), &time))
    return error;
  Store(time, fields);
  return 0;
}

int DateFieldsToUnixMillis(const DateFields& fields, int64_t* millis) {
  FileTime time = 0;
  if (int error = platform::SystemTimeToFileTime(ToSystemTime(fields), &time)) return error;
  *millis = platform::UnixMillisFromFileTime(time);
  return 0;
}

int64_t UnixMillisUtcToLocal(int64_t millis) {
  return millis - platform::GetTimeZoneBias() * kMillisPerMinute;
}

int64_t UnixMillisLocalToUtc(int64_t millis) {
  return millis + platform::GetTimeZoneBias() * kMillisPerMinute;
}

int UtcFileTimeToLocal(FileTime utc, FileTime* local) {
  return ShiftByRule(utc, platform::SystemTimeToTzSpecificLocalTime, local);
}

int LocalFileTimeToUtc(FileTime local, FileTime* utc) {
  return ShiftByRule(local, platform::TzSpecificLocalTimeToSystemTime, utc);
}

bool UtcFieldsToLocal(DateFields* fields, bool use_date_rules) {
  SystemTime time = ToSystemTime(*fields);
  FileTime utc = 0, local = 0;
  bool done = use_date_rules && platform::SystemTimeToTzSpecificLocalTime(time, &time) == 0;
  if (!done)
    done = platform::SystemTimeToFileTime(time, &utc) == 0 &&
           platform::FileTimeToLocalFileTime(utc, &local) == 0 &&
           platform::FileTimeToSystemTime(local, &time) == 0;
  if (done) Store(time, fields);
  return done;
}

void GetLocalZoneOffset(int* hours, int* minutes) {
  int offset = -platform::GetTimeZoneBias();
  *hours = offset / 60;
  *minutes = offset % 60;
}

uint32_t UnixMillisToDosDateTime(int64_t millis) {
  DateFields local;
  if (UnixMillisToDateFields(millis, &local) != 0 || !UtcFieldsToLocal(&local, true)) return 0;
  if (local.year < kFirstDosYear || local.year > kLastDosYear) return 0;
  return kYear.Put(local.year - kFirstDosYear) | kMonth.Put(local.month) | kDay.Put(local.day) |
         kHour.Put(local.hour) | kMinute.Put(local.minute) | kSecond.Put(local.second / 2);
}

int64_t DosDateTimeToUnixMillis(uint32_t dos_time) {
  SystemTime time{.year = kYear.Get(dos_time) + kFirstDosYear,
                  .month = std::max(kMonth.Get(dos_time), 1),
                  .day = std::max(kDay.Get(dos_time), 1),
                  .hour = kHour.Get(dos_time),
                  .minute = kMinute.Get(dos_time),
                  .second = kSecond.Get(dos_time) * 2 % 60};
  FileTime utc = 0;
  bool is_date = platform::TzSpecificLocalTimeToSystemTime(time, &time) == 0 &&
                 platform::SystemTimeToFileTime(time, &utc) == 0;
  return is_date ? platform::UnixMillisFromFileTime(utc) : 0;
}

int FormatUnixTimeLocal(ByteString& out, int64_t unix_seconds) {
  DateFields local;
  constexpr int64_t kFarAway = INT64_MAX / 1000;
  int64_t millis = std::clamp(unix_seconds, -kFarAway, kFarAway) * 1000;
  if (int error = UnixMillisToDateFields(millis, &local)) return error;
  UtcFieldsToLocal(&local, true);
  return out.Format("%02d/%02d/%04d %02d:%02d:%02d", local.month, local.day, local.year, local.hour,
                    local.minute, local.second);
}

}  // namespace tarn
