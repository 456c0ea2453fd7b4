#include "netlib/base/encoding/time_zones.h"

#include "netlib/base/errors.h"
#include "netlib/base/text/scan.h"

namespace tarn {

namespace {

struct ZoneRow {
  std::string_view abbreviation;
  std::string_view offset;
};

constexpr ZoneRow kZones[] = {
    {"ACDT", "+10:30"}, {"ACST", "+09:30"}, {"ADT", "-03:00"},  {"AEDT", "+11:00"}, {"AEST", "+10:00"},
    {"AHDT", "-09:00"}, {"AHST", "-10:00"}, {"AST", "-04:00"},  {"AT", "-02:00"},   {"AWDT", "+09:00"},
    {"AWST", "+08:00"}, {"BAT", "+03:00"},  {"BDST", "+02:00"}, {"BET", "-11:00"},  {"BST", "-03:00"},
    {"BT", "+03:00"},   {"BZT2", "-03:00"}, {"CADT", "+10:30"}, {"CAST", "+09:30"}, {"CAT", "-10:00"},
    {"CCT", "+08:00"},  {"CDT", "-05:00"},  {"CED", "+02:00"},  {"CET", "+01:00"},  {"CEST", "+02:00"},
    {"CST", "-06:00"},  {"EAST", "+10:00"}, {"EDT", "-04:00"},  {"EED", "+03:00"},  {"EET", "+02:00"},
    {"EEST", "+03:00"}, {"EST", "-05:00"},  {"FST", "+02:00"},  {"FWT", "+01:00"},  {"GMT", "+00:00"},
    {"GST", "+10:00"},  {"HDT", "-09:00"},  {"HST", "-10:00"},  {"IDLE", "+12:00"}, {"IDLW", "-12:00"},
    {"IST", "+05:30"},  {"IT", "+03:30"},   {"JST", "+09:00"},  {"JT", "+07:00"},   {"MDT", "-06:00"},
    {"MED", "+02:00"},  {"MET", "+01:00"},  {"MEST", "+02:00"}, {"MEWT", "+01:00"}, {"MST", "-07:00"},
    {"MT", "+08:00"},   {"NDT", "-02:30"},  {"NFT", "-03:30"},  {"NT", "-11:00"},   {"NST", "+06:30"},
    {"NZ", "+11:00"},   {"NZST", "+12:00"}, {"NZDT", "+13:00"}, {"NZT", "+12:00"},  {"PDT", "-07:00"},
    {"PST", "-08:00"},  {"ROK", "+09:00"},  {"SAD", "+10:00"},  {"SAST", "+09:00"}, {"SAT", "+09:00"},
    {"SDT", "+10:00"},  {"SST", "+02:00"},  {"SWT", "+01:00"},  {"USZ3", "+04:00"}, {"USZ4", "+05:00"},
    {"USZ5", "+06:00"}, {"USZ6", "+07:00"}, {"UT", "-00:00"},   {"UTC", "-00:00"},  {"UZ10", "+11:00"},
    {"WAT", "-01:00"},  {"WET", "-00:00"},  {"WST", "+08:00"},  {"YDT", "-08:00"},  {"YST", "-09:00"},
    {"ZP4", "+04:00"},  {"ZP5", "+05:00"},  {"ZP6", "+06:00"},  {"Z", "+00:00"},
};

// The row with the longest abbreviation that the text begins with.
const ZoneRow* FindZone(std::string_view text) {
  const ZoneRow* found = nullptr;
  for (const ZoneRow& row : kZones)
    if (text.starts_with(row.abbreviation) &&
        (found == nullptr || row.abbreviation.size() > found->abbreviation.size()))
      found = &row;
  return found;
}

// "+hh:mm" at the front of a text.
bool ReadOffset(std::string_view text, int* hours, int* minutes) {
  constexpr size_t kLength = 6;
  if (text.size() < kLength || (text[0] != '+' && text[0] != '-') || text[3] != ':') return false;
  int sign = text[0] == '-' ? -1 : 1;
  std::string_view hour_digits = text.substr(1, 2), minute_digits = text.substr(4, 2);
  int hour = ParseDecimalDigits(&hour_digits, 2), minute = ParseDecimalDigits(&minute_digits, 2);
  if (hour < 0 || hour > 23 || minute < 0 || minute > 59) return false;
  *hours = sign * hour;
  *minutes = sign * minute;
  return true;
}

}  // namespace

int TimeZoneAbbrevToOffset(std::string_view* text, int* hours, int* minutes) {
  constexpr size_t kOffsetLength = 6;
  const ZoneRow* row = FindZone(*text);
  if (!ReadOffset(row ? row->offset : *text, hours, minutes)) return Error::kRefused;
  text->remove_prefix(row ? row->abbreviation.size() : kOffsetLength);
  return 0;
}

}  // namespace tarn
