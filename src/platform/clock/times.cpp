/*
 * Reads the clocks and converts between 100-nanosecond counts, calendar fields and local time, by
 * way of Unix seconds, which chrono and localtime_r understand. Both clocks ask the manual flag
 * first, so a living ManualClock replaces them for the whole process. A FileTime is shifted by the
 * offset of the current moment, fields by the offset of their own date; either way one function
 * does the sum and refuses what falls outside the calendar.
 */
#include "platform/clock/times.h"

#include <atomic>
#include <chrono>
#include <ctime>

#include "platform/clock/timed_wait.h"
#include "platform/errors.h"

namespace tarn::platform {

namespace {

constexpr int64_t kSecondsFrom1601To1970 = 11'644'473'600;
constexpr FileTime kEndOfTime = 0x8000'0000'0000'0000;  // the platform's calendar ends here

std::atomic<bool> manual{false};
std::atomic<FileTime> manual_time{0};
std::atomic<uint64_t> manual_ticks{0};

uint64_t Milliseconds(const timespec& time) {
  return static_cast<uint64_t>(time.tv_sec) * 1000 + static_cast<uint64_t>(time.tv_nsec) / 1'000'000;
}

// Seconds that local time is ahead of UTC at that moment.
int64_t OffsetAt(int64_t unix_seconds) {
  time_t moment = unix_seconds;
  tm local{};
  return localtime_r(&moment, &local) ? local.tm_gmtoff : 0;
}

// Divides before the cast, so every FileTime fits; times before 1970 come out negative. 0 gives
// -11'644'473'600.
int64_t ToUnixSeconds(FileTime time) {
  return static_cast<int64_t>(time / kFileTimePerSecond) - kSecondsFrom1601To1970;
}

int64_t OffsetNow() {
  return OffsetAt(ToUnixSeconds(GetSystemTimeAsFileTime()));
}

// The offset that makes a UTC time of this local one.
int64_t OffsetOfLocal(int64_t local_seconds) {
  // The offsets a day earlier and a day later lie on both sides of a change; the later one counts
  // if it holds at the moment it leads to. Say clocks go from +1 to +2 hours at 02:00: for 02:30,
  // +2 leads to 00:30 UTC, where +1 still holds, so +1 is taken and the result is 01:30 UTC.
  constexpr int64_t kDay = 86'400;
  int64_t before = OffsetAt(local_seconds - kDay), after = OffsetAt(local_seconds + kDay);
  return OffsetAt(local_seconds - after) == after ? after : before;
}

int Shift(FileTime time, int64_t seconds, FileTime* shifted) {
  // What would lie before 1601 wraps around and lands behind the end as well.
  FileTime sum = time + static_cast<FileTime>(seconds * static_cast<int64_t>(kFileTimePerSecond));
  // The time itself is tested too, because a huge one could wrap to a small sum: UINT64_MAX plus
  // an hour would land in 1601. A failure leaves the result untouched.
  if (time >= kEndOfTime || sum >= kEndOfTime) return FailWith(SystemError::kInvalidParameter);
  *shifted = sum;
  return 0;
}

int Shift(const SystemTime& fields, int64_t (*offset)(int64_t), int direction, SystemTime* shifted) {
  FileTime time = 0;
  // The fields are counted as if they were UTC, so the offset function gets local seconds when
  // they are local.
  if (int error = SystemTimeToFileTime(fields, &time)) return error;
  if (int error = Shift(time, direction * offset(ToUnixSeconds(time)), &time)) return error;
  return FileTimeToSystemTime(time, shifted);
}

}  // namespace

FileTime GetSystemTimeAsFileTime() {
  if (manual) return manual_time;
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  return kUnixEpoch + static_cast<FileTime>(now.tv_sec) * kFileTimePerSecond +
         static_cast<FileTime>(now.tv_nsec) / 100;
}

SystemTime GetSystemTime() {
  SystemTime now;
  (void)FileTimeToSystemTime(GetSystemTimeAsFileTime(), &now);
  return now;
}

SystemTime GetLocalTime() {
  FileTime local = GetSystemTimeAsFileTime();
  SystemTime now;
  if (FileTimeToLocalFileTime(local, &local) == 0) (void)FileTimeToSystemTime(local, &now);
  return now;
}

uint64_t GetTickCount64() {
  if (manual) return manual_ticks;
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC, &now);
  return Milliseconds(now);
}

int SystemTimeToFileTime(const SystemTime& fields, FileTime* time) {
  using namespace std::chrono;
  year_month_day date{year(fields.year), month(fields.month), day(fields.day)};
  auto within = [](int value, int limit) { return value >= 0 && value < limit; };
  // Tests the raw numbers besides the date, since chrono promises no value for a month or day
  // above 255; date.ok() adds what depends on the month, such as February 30.
  if (fields.year < 1601 || fields.year > 30827 || fields.month < 1 || fields.month > 12 || fields.day < 1 ||
      fields.day > 31 || !date.ok() || !within(fields.hour, 24) || !within(fields.minute, 60) ||
      !within(fields.second, 60) || !within(fields.millisecond, 1000))
    return FailWith(SystemError::kInvalidParameter);
  int64_t seconds = sys_days(date).time_since_epoch().count() * int64_t{86'400} + fields.hour * 3600 +
                    fields.minute * 60 + fields.second + kSecondsFrom1601To1970;
  *time = static_cast<FileTime>(seconds) * kFileTimePerSecond +
          static_cast<FileTime>(fields.millisecond) * kFileTimePerMillisecond;
  return 0;
}

int FileTimeToSystemTime(FileTime time, SystemTime* fields) {
  using namespace std::chrono;
  if (time >= kEndOfTime) return FailWith(SystemError::kInvalidParameter);
  sys_seconds moment{seconds(ToUnixSeconds(time))};
  // Rounds to the earlier midnight, also before 1970: second -1 gives 1969-12-31 and 86'399, so
  // 23:59:59, where truncation would give a negative time of day.
  auto midnight = floor<days>(moment);
  year_month_day date(midnight);
  int second_of_day = static_cast<int>((moment - midnight).count());
  *fields = {.year = static_cast<int>(date.year()),
             .month = static_cast<int>(static_cast<unsigned>(date.month())),
             .day_of_week = static_cast<int>(weekday(midnight).c_encoding()),
             .day = static_cast<int>(static_cast<unsigned>(date.day())),
             .hour = second_of_day / 3600,
             .minute = second_of_day / 60 % 60,
             .second = second_of_day % 60,
             .millisecond = static_cast<int>(time / kFileTimePerMillisecond % 1000)};
  return 0;
}

int FileTimeToLocalFileTime(FileTime utc, FileTime* local) {
  return Shift(utc, OffsetNow(), local);
}

int LocalFileTimeToFileTime(FileTime local, FileTime* utc) {
  return Shift(local, -OffsetNow(), utc);
}

int SystemTimeToTzSpecificLocalTime(const SystemTime& utc, SystemTime* local) {
  return Shift(utc, OffsetAt, 1, local);
}

int TzSpecificLocalTimeToSystemTime(const SystemTime& local, SystemTime* utc) {
  return Shift(local, OffsetOfLocal, -1, utc);
}

int GetTimeZoneBias() {
  return static_cast<int>(-OffsetNow() / 60);
}

ManualClock::ManualClock(FileTime now, uint64_t ticks) {
  manual_time = now;
  manual_ticks = ticks;
  // Set last, so that whoever sees the flag also sees both numbers.
  manual = true;
}

ManualClock::~ManualClock() {
  manual = false;
}

bool IsClockManual() {
  return manual;
}

// Wakes nobody: WaitUntilTick looks again after a millisecond while the clock is manual.
// Advance(1500) adds 15'000'000 to the time and 1500 to the ticks.
void ManualClock::Advance(uint64_t milliseconds) {
  manual_time += milliseconds * kFileTimePerMillisecond;
  manual_ticks += milliseconds;
}

}  // namespace tarn::platform
