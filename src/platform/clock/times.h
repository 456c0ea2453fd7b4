// Points in time as the platform counts them, the clocks, and the way between UTC and local time.
//
// There are two kinds of local time. The functions on FileTime shift by the bias of today, the ones on
// SystemTime by the rules that hold at the date itself: in winter they differ by an hour for a day in summer.
// Functions that can fail return an error number and leave it as the thread's last error.
#pragma once

#include <cstdint>

namespace tarn::platform {

using FileTime = uint64_t;  // 100 nanoseconds since 1601-01-01

constexpr FileTime kFileTimePerMillisecond = 10'000;
constexpr FileTime kFileTimePerSecond = 10'000'000;
constexpr FileTime kUnixEpoch = 116'444'736'000'000'000;  // 1970-01-01 as a FileTime

constexpr int64_t UnixMillisFromFileTime(FileTime time) {  // rounded down
  return static_cast<int64_t>(time / kFileTimePerMillisecond) -
         static_cast<int64_t>(kUnixEpoch / kFileTimePerMillisecond);
}
// A time that the platform can't express becomes one that every function here refuses.
constexpr FileTime FileTimeFromUnixMillis(int64_t millis) {
  constexpr int64_t kEpochMillis = kUnixEpoch / kFileTimePerMillisecond;
  constexpr int64_t kLast = INT64_MAX / static_cast<int64_t>(kFileTimePerMillisecond) - kEpochMillis;
  if (millis < -kEpochMillis || millis > kLast) return UINT64_MAX;
  return static_cast<FileTime>(millis + kEpochMillis) * kFileTimePerMillisecond;
}

struct FileTimes {
  FileTime creation = 0;
  FileTime last_access = 0;
  FileTime last_write = 0;
};

struct SystemTime {
  int year = 1601;
  int month = 1;
  int day_of_week = 0;  // 0 is Sunday; nothing reads it
  int day = 1;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int millisecond = 0;
};

FileTime GetSystemTimeAsFileTime();
SystemTime GetSystemTime();
SystemTime GetLocalTime();
uint64_t GetTickCount64();  // milliseconds that never go back

// kInvalidParameter for fields out of their range, or a time before 1601 or after 30827.
[[nodiscard]] int SystemTimeToFileTime(const SystemTime& fields, FileTime* time);
[[nodiscard]] int FileTimeToSystemTime(FileTime time, SystemTime* fields);

[[nodiscard]] int FileTimeToLocalFileTime(FileTime utc, FileTime* local);
[[nodiscard]] int LocalFileTimeToFileTime(FileTime local, FileTime* utc);

// An hour that comes twice is taken as the second one, an hour left out counts on from before the change.
[[nodiscard]] int SystemTimeToTzSpecificLocalTime(const SystemTime& utc, SystemTime* local);
[[nodiscard]] int TzSpecificLocalTimeToSystemTime(const SystemTime& local, SystemTime* utc);

int GetTimeZoneBias();  // minutes from local time to UTC, as they are today

// Both clocks in the hands of a test: for as long as this lives, time stands still unless it is moved.
class ManualClock {
 public:
  explicit ManualClock(FileTime now = kUnixEpoch, uint64_t ticks = 0);
  ~ManualClock();
  ManualClock(const ManualClock&) = delete;
  ManualClock& operator=(const ManualClock&) = delete;

  void Advance(uint64_t milliseconds);
};

}  // namespace tarn::platform
