#include "netlib/base/encoding/date_pattern.h"

#include <climits>
#include <cstdlib>
#include <string>

#include "netlib/base/encoding/time_zones.h"
#include "netlib/base/text/scan.h"

namespace tarn {

namespace {

constexpr std::string_view kMonths = "JanFebMarAprMayJunJulAugSepOctNovDec";
constexpr std::string_view kDays = "SunMonTueWedThuFriSat";
constexpr size_t kNameLength = 3;

enum Use { kReadOnly, kReadAndWrite };

// The runs that stand for a number; a width of 0 takes any number of digits.
struct NumberRow {
  std::string_view run;
  int width, least, most;
  int DateFields::*field;
  Use use;
};
constexpr NumberRow kNumbers[] = {
    {"yyyy", 4, 0, 9999, &DateFields::year, kReadAndWrite},
    {"MM", 2, 1, 12, &DateFields::month, kReadAndWrite},
    {"M", 0, 1, 12, &DateFields::month, kReadAndWrite},
    {"dd", 2, 1, 31, &DateFields::day, kReadAndWrite},
    {"d", 0, 1, 31, &DateFields::day, kReadAndWrite},
    {"HH", 2, 0, 23, &DateFields::hour, kReadAndWrite},
    {"H", 0, 0, 23, &DateFields::hour, kReadAndWrite},
    {"hh", 2, 0, 11, &DateFields::hour, kReadOnly},
    {"h", 0, 0, 11, &DateFields::hour, kReadOnly},
    {"mm", 2, 0, 59, &DateFields::minute, kReadAndWrite},
    {"m", 0, 0, 59, &DateFields::minute, kReadAndWrite},
    {"ss", 2, 0, 59, &DateFields::second, kReadAndWrite},
    {"s", 0, 0, 59, &DateFields::second, kReadAndWrite},
    {"ff", 2, 0, INT_MAX, &DateFields::millisecond, kReadOnly},
    {"fff", 3, 0, INT_MAX, &DateFields::millisecond, kReadAndWrite},
    {"ffff", 4, 0, INT_MAX, &DateFields::millisecond, kReadOnly},
    {"ffffff", 6, 0, INT_MAX, &DateFields::millisecond, kReadOnly},
    {"fffffffff", 9, 0, INT_MAX, &DateFields::millisecond, kReadOnly},
};

const NumberRow* FindNumber(std::string_view run) {
  for (const NumberRow& row : kNumbers)
    if (row.run == run) return &row;
  return nullptr;
}

// Takes the first run of one repeated character from a pattern that is not empty.
std::string_view TakeRun(std::string_view* pattern) {
  std::string_view run = pattern->substr(0, pattern->find_first_not_of(pattern->front()));
  pattern->remove_prefix(run.size());
  return run;
}

int ReadName(std::string_view names, std::string_view* text) {
  if (text->size() < kNameLength) return -1;
  size_t at = 0;
  while (at < names.size() && names.substr(at, kNameLength) != text->substr(0, kNameLength))
    at += kNameLength;
  if (at == names.size()) return -1;
  text->remove_prefix(kNameLength);
  return static_cast<int>(at / kNameLength);
}

bool Take(std::string_view expected, std::string_view* text) {
  if (!text->starts_with(expected)) return false;
  text->remove_prefix(expected.size());
  return true;
}

bool ReadRun(std::string_view run, std::string_view* text, DateFields* fields) {
  if (const NumberRow* row = FindNumber(run)) {
    int value = ParseDecimalDigits(text, row->width);
    if (value < row->least || value > row->most) return false;
    fields->*row->field = value;
    return true;
  }
  if (run == "yy") {
    int value = ParseDecimalDigits(text, 2);
    if (value >= 0) fields->year = value + (value < 50 ? 2000 : 1900);
    return value >= 0;
  }
  if (run == "MMM") return (fields->month = DateMonthFromName(text)) > 0;
  if (run == "ddd") return (fields->day_of_week = DateDayFromName(text)) >= 0;
  if (run == "zzz") return TimeZoneAbbrevToOffset(text, &fields->zone_hours, &fields->zone_minutes) == 0;
  if (run != "tt") return Take(run, text);
  if (Take("AM", text)) return true;
  if (!Take("PM", text)) return false;
  fields->hour += 12;
  return true;
}

std::string Padded(int value, size_t width) {
  std::string digits = std::to_string(value);
  if (digits.size() < width) digits.insert(value < 0 ? 1 : 0, width - digits.size(), '0');
  return digits;
}

std::string Zone(const DateFields& fields) {
  bool west = fields.zone_hours < 0 || fields.zone_minutes < 0;
  return (west ? "-" : "+") + Padded(std::abs(fields.zone_hours), 2) + ":" +
         Padded(std::abs(fields.zone_minutes), 2);
}

std::string WrittenRun(std::string_view run, const DateFields& fields) {
  const NumberRow* row = FindNumber(run);
  if (row && row->use == kReadAndWrite) return Padded(fields.*row->field, row->width);
  if (run == "yy") return Padded(fields.year % 100, 2);
  if (run == "h" || run == "hh") return Padded(fields.hour > 12 ? fields.hour - 12 : fields.hour, run.size());
  if (run == "tt") return fields.hour < 12 ? "AM" : "PM";
  if (run == "zzz") return Zone(fields);
  if (run == "ffff" || run == "ffffff")
    return Padded(fields.millisecond, 3) + std::string(run.size() - 3, '0');
  if (run == "MMM" && fields.month >= 1 && fields.month <= 12)
    return std::string(kMonths.substr((fields.month - 1) * kNameLength, kNameLength));
  if (run == "ddd" && fields.day_of_week >= 0 && fields.day_of_week < 7)
    return std::string(kDays.substr(fields.day_of_week * kNameLength, kNameLength));
  return std::string(run);
}

}  // namespace

bool ParseDateTimeByPattern(const char* text, const char* pattern, DateFields* fields) {
  std::string_view rest = text, rest_of_pattern = pattern;
  while (!rest_of_pattern.empty())
    if (!ReadRun(TakeRun(&rest_of_pattern), &rest, fields)) return false;
  return rest.empty();
}

int FormatDateTimeByPattern(ByteString& out, const char* pattern, const DateFields& fields) {
  std::string written;
  std::string_view rest = pattern;
  bool quoted = false;
  while (!rest.empty()) {
    std::string_view run = TakeRun(&rest);
    if (run == "'")
      quoted = !quoted;
    else
      written += quoted ? std::string(run) : WrittenRun(run, fields);
  }
  return out.Assign(written);
}

int FormatDateTime(ByteString& out, const char* pattern, const DateFields& fields) {
  DateFields local = fields;
  if (std::string_view(pattern).find("zzz") != std::string_view::npos)
    GetLocalZoneOffset(&local.zone_hours, &local.zone_minutes);
  return FormatDateTimeByPattern(out, pattern, local);
}

int AppendPaddedNumber(ByteString& out, int value, int width) {
  return width == 0 || (width >= 2 && width <= 4) ? out.Append(Padded(value, static_cast<size_t>(width))) : 0;
}

int DateMonthFromName(std::string_view* text) {
  int index = ReadName(kMonths, text);
  return index < 0 ? -1 : index + 1;
}

int DateDayFromName(std::string_view* text) {
  return ReadName(kDays, text);
}

}  // namespace tarn
