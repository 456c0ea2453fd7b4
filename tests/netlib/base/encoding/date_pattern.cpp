/*
 * Reads dates by a pattern, writes them by one, and turns zone abbreviations into offsets. The
 * parsing and formatting tests share the pattern letters but not the strictness: parsing refuses
 * text that doesn't fit, while formatting copies letters that it can't fill.
 */
#include "netlib/base/encoding/date_pattern.h"

#include <doctest/doctest.h>

#include "netlib/base/encoding/time_zones.h"
#include "netlib/base/errors.h"
#include "platform/files/time_zone.h"

using namespace tarn;

TEST_CASE("dates are read by their pattern") {
  struct {
    const char *text, *pattern;
    DateFields fields;
  } cases[] = {
      {"2024-02-29 23:59:58",
       "yyyy-MM-dd HH:mm:ss",
       {.year = 2024, .month = 2, .day = 29, .hour = 23, .minute = 59, .second = 58}},
      {"Sat, 02 Mar 2024 10:00:00 GMT",
       "ddd, dd MMM yyyy HH:mm:ss zzz",
       {.year = 2024, .month = 3, .day = 2, .hour = 10, .day_of_week = 6}},
      {"99-9 4:05 PM", "yy-M h:mm tt", {.year = 1999, .month = 9, .hour = 16, .minute = 5}},
      {"49", "yy", {.year = 2049}},
      {"12.123456-03:30",
       "ss.ffffffzzz",
       {.second = 12, .millisecond = 123456, .zone_hours = -3, .zone_minutes = -30}},
      {"9", "H", {.hour = 9}},
  };
  // Fields that the pattern doesn't name must keep their defaults, so all are compared. Two-digit
  // years split between 49, which is 2049, and 99, which is 1999. The digits for ffffff go into
  // millisecond as the number they spell, 123456, and a negative zone has both parts negative.
  for (auto& c : cases) {
    CAPTURE(c.text);
    DateFields fields;
    CHECK(ParseDateTimeByPattern(c.text, c.pattern, &fields));
    CHECK(fields.year == c.fields.year);
    CHECK(fields.month == c.fields.month);
    CHECK(fields.day == c.fields.day);
    CHECK(fields.hour == c.fields.hour);
    CHECK(fields.minute == c.fields.minute);
    CHECK(fields.second == c.fields.second);
    CHECK(fields.millisecond == c.fields.millisecond);
    CHECK(fields.day_of_week == c.fields.day_of_week);
    CHECK(fields.zone_hours == c.fields.zone_hours);
    CHECK(fields.zone_minutes == c.fields.zone_minutes);
  }
  struct {
    const char *text, *pattern;
  } refused[] = {
      {"09", "H"}, {"x", "H"},   {"12", "hh"},   {"13", "MM"},     {"00", "MM"},      {"x", "M"},
      {"1", "mm"}, {"60", "ss"}, {"jan", "MMM"}, {"GMT+1", "zzz"}, {"2024 ", "yyyy"}, {"", "yyyy"},
  };
  // Two letters need two digits, month names must match in case, and text left over after the
  // pattern, even one space, is refused.
  for (auto& c : refused) {
    CAPTURE(c.text);
    DateFields fields;
    CHECK_FALSE(ParseDateTimeByPattern(c.text, c.pattern, &fields));
  }
}

TEST_CASE("dates are written by their pattern") {
  DateFields date{.year = 2024,
                  .month = 2,
                  .day = 3,
                  .hour = 16,
                  .minute = 5,
                  .second = 6,
                  .millisecond = 7,
                  .day_of_week = 6,
                  .zone_hours = -3,
                  .zone_minutes = -30};
  struct {
    const char *pattern, *text;
  } cases[] = {
      {"yyyy'yyyy'MM", "2024yyyy02"},
      {"ddd, d MMM yy H:m:s", "Sat, 3 Feb 24 16:5:6"},
      {"yyyy-MM-ddTHH:mm:ss.fffzzz", "2024-02-03T16:05:06.007-03:30"},
      {"hh h tt", "04 4 PM"},
      {"ff ffff ffffff z ''", "ff 0070 007000 z ''"},
  };
  // The f letters write the fraction from its first digit, so 7 ms is 007, 0070 or 007000, but a
  // pair of them is copied as it stands, like a single z. Quotes protect the letters between them
  // and disappear.
  for (auto& c : cases) {
    String out("old");
    CHECK(FormatDateTimeByPattern(out, c.pattern, date) == 0);
    CHECK(out == c.text);
  }
  String out;
  // There is no thirteenth month, so its letters stay in the text.
  CHECK(FormatDateTimeByPattern(out, "ddd MMM", {.month = 13}) == 0);
  CHECK(out == "ddd MMM");
  // POSIX zone strings count westward, so minus 5:30 lies east of Greenwich.
  platform::TimeZone india("IST-5:30");
  // The offset comes from the system's zone, not from the -3:30 in the fields.
  CHECK(FormatDateTime(out, "zzz", date) == 0);
  CHECK(out == "+05:30");
}

TEST_CASE("a zone is the longest abbreviation that fits") {
  struct {
    std::string_view text;
    int error, hours, minutes;
    std::string_view rest;
  } cases[] = {
      {"UTC", 0, 0, 0, ""},         {"NZST", 0, 12, 0, ""},     {"NZDT x", 0, 13, 0, " x"},
      {"NT", 0, -11, 0, ""},        {"BST", 0, -3, 0, ""},      {"IST", 0, 5, 30, ""},
      {"NDT", 0, -2, -30, ""},      {"+05:30x", 0, 5, 30, "x"}, {"-24:00", -1, 0, 0, "-24:00"},
      {"+0530", -1, 0, 0, "+0530"}, {"gmt", -1, 0, 0, "gmt"},   {"", -1, 0, 0, ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    std::string_view text = c.text;
    int hours = 0, minutes = 0;
    // On success the view moves past the zone, as " x" remains of "NZDT x"; on failure it stays
    // where it was. An offset in digits needs its colon and must be below 24 hours.
    CHECK(TimeZoneAbbrevToOffset(&text, &hours, &minutes) == c.error);
    CHECK(hours == c.hours);
    CHECK(minutes == c.minutes);
    CHECK(text == c.rest);
  }
}
