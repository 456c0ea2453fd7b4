// Dates as text, by a pattern in which runs of one letter stand for fields:
//
//   yyyy yy      year (yy: 1950 to 2049 when read)     HH H   hour, 0 to 23      zzz         zone, +05:30 or GMT
//   MMM MM M     month: Feb, 02, 2                     hh h   hour, 0 to 11      tt          AM or PM
//   ddd          day of the week: Mon                  mm m   minute             fff         milliseconds
//   dd d         day                                   ss s   second
//
// Everything else stands for itself, also letters between two "'" when a date is written.
//
//   DateFields date;
//   if (!ParseDateTimeByPattern("29.02.2024", "dd.MM.yyyy", &date)) ...
#pragma once

#include "netlib/base/encoding/dates.h"

namespace tarn {

// Whether the whole text matches the whole pattern. Fields that the pattern lacks stay as they were; after a
// failure some others may have changed. Single letters take any number of digits, but no leading zero. A fraction
// ("ff" to "fffffffff") is stored as the number that its digits form.
[[nodiscard]] bool ParseDateTimeByPattern(const char* text, const char* pattern, DateFields* fields);

// `out` becomes the text. "ffff" and "ffffff" write milliseconds with zeros behind them.
[[nodiscard]] int FormatDateTimeByPattern(ByteString& out, const char* pattern, const DateFields& fields);
// The same with the local zone of today.
[[nodiscard]] int FormatDateTime(ByteString& out, const char* pattern, const DateFields& fields);

// With zeros in front to a width of 2, 3 or 4, or as it is for 0.
[[nodiscard]] int AppendPaddedNumber(ByteString& out, int value, int width);

// Read "Jan" to "Dec" (1 to 12) and "Sun" to "Sat" (0 to 6) at the front of a text and pass over them; -1.
int DateMonthFromName(std::string_view* text);
int DateDayFromName(std::string_view* text);

}  // namespace tarn
