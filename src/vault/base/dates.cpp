#include "vault/base/dates.h"

#include <chrono>

#include "vault/base/os.h"

namespace tarn::vault {

namespace {

constexpr uint64_t kUnitsPerMicrosecond = 10;
constexpr uint64_t kUnitsPerMillisecond = 1000 * kUnitsPerMicrosecond;
constexpr uint64_t kUnitsPerSecond = 1000 * kUnitsPerMillisecond;
constexpr uint64_t kUnitsPerMinute = 60 * kUnitsPerSecond;
constexpr uint64_t kUnitsPerHour = 60 * kUnitsPerMinute;
constexpr uint64_t kUnitsPerDay = 24 * kUnitsPerHour;

using std::chrono::sys_days;
constexpr sys_days kFirstDay{std::chrono::year{1601} / 1 / 1};

struct AttributePair {
  uint32_t entry;
  uint32_t file;
};
constexpr AttributePair kAttributePairs[] = {
    {EntryAttribute::kDirectory, 0x10},   {EntryAttribute::kCompressed, 0x800},
    {EntryAttribute::kEncrypted, 0x4000}, {EntryAttribute::kReadOnly, 0x1},
    {EntryAttribute::kArchive, 0x20},     {EntryAttribute::kHidden, 0x2},
    {EntryAttribute::kSystem, 0x4},       {EntryAttribute::kTemporary, 0x100},
};
constexpr uint32_t kNormalFile = 0x80;

}  // namespace

// The library's calendar counts years in 16 bits, and a time can be later than that. The calendar repeats itself
// after 400 years.
void VaultDecodeDate(uint64_t time, VaultDateTime* fields) {
  constexpr uint64_t kDaysPerCycle = 146097;
  const uint64_t days = time / kUnitsPerDay;
  const std::chrono::days in_cycle{static_cast<int>(days % kDaysPerCycle)};
  const std::chrono::year_month_day date{kFirstDay + in_cycle};
  fields->year = static_cast<uint32_t>(int{date.year()}) + 400 * static_cast<uint32_t>(days / kDaysPerCycle);
  fields->month = unsigned{date.month()};
  fields->day = unsigned{date.day()};
}

void VaultDecodeTimeOfDay(uint64_t time, VaultDateTime* fields) {
  fields->hour = static_cast<uint32_t>(time % kUnitsPerDay / kUnitsPerHour);
  fields->minute = static_cast<uint32_t>(time % kUnitsPerHour / kUnitsPerMinute);
  fields->second = static_cast<uint32_t>(time % kUnitsPerMinute / kUnitsPerSecond);
  fields->millisecond = static_cast<uint32_t>(time % kUnitsPerSecond / kUnitsPerMillisecond);
  fields->microsecond = static_cast<uint32_t>(time % kUnitsPerMillisecond / kUnitsPerMicrosecond);
}

VaultDateTime VaultDecodeDateTime(uint64_t time) {
  VaultDateTime fields;
  VaultDecodeDate(time, &fields);
  VaultDecodeTimeOfDay(time, &fields);
  return fields;
}

bool VaultEncodeDate(uint32_t year, uint32_t month, uint32_t day, uint64_t* time) {
  *time = kNoTime;
  if (year < 1601 || year > 9999 || month > 12 || day > 31) return false;
  const std::chrono::year_month_day date{std::chrono::year{static_cast<int>(year)}, std::chrono::month{month},
                                         std::chrono::day{day}};
  if (!date.ok()) return false;
  *time = static_cast<uint64_t>((sys_days{date} - kFirstDay).count()) * kUnitsPerDay;
  return true;
}

bool VaultEncodeTimeOfDay(uint32_t hour, uint32_t minute, uint32_t second, uint32_t millisecond,
                          uint32_t microsecond, uint64_t* units) {
  *units = kNoTime;
  if (hour >= 24 || minute >= 60 || second >= 60 || millisecond >= 1000) return false;
  *units = hour * kUnitsPerHour + minute * kUnitsPerMinute + second * kUnitsPerSecond +
           millisecond * kUnitsPerMillisecond + microsecond * kUnitsPerMicrosecond;
  return true;
}

bool VaultEncodeDateTime(const VaultDateTime& fields, uint64_t* time) {
  uint64_t date = 0;
  uint64_t units = 0;
  *time = kNoTime;
  if (!VaultEncodeDate(fields.year, fields.month, fields.day, &date) ||
      !VaultEncodeTimeOfDay(fields.hour, fields.minute, fields.second, fields.millisecond, fields.microsecond,
                            &units))
    return false;
  *time = date + units;
  return true;
}

uint64_t VaultToday() {
  return VaultNow() / kUnitsPerDay * kUnitsPerDay;
}

bool IsLeapYear(uint32_t year) {
  return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

uint32_t VaultMapAttributes(uint32_t entry_attributes) {
  uint32_t attributes = 0;
  for (const AttributePair& pair : kAttributePairs)
    if ((entry_attributes & pair.entry) != 0) attributes |= pair.file;
  return attributes != 0 ? attributes : kNormalFile;
}

uint32_t VaultAttributesFromWindows(uint32_t file_attributes) {
  uint32_t attributes = 0;
  for (const AttributePair& pair : kAttributePairs)
    if ((file_attributes & pair.file) != 0) attributes |= pair.entry;
  attributes &= ~uint32_t{EntryAttribute::kCompressed | EntryAttribute::kEncrypted};
  return (attributes & EntryAttribute::kDirectory) != 0 ? attributes : attributes | EntryAttribute::kFile;
}

}  // namespace tarn::vault
