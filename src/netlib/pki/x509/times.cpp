/*
 * Reads times by taking pieces off the front of a text, and writes them through date patterns.
 * ReadTime does the reading and moves a time with an offset to UTC; TimeTextConvert puts the
 * result into the wanted form. X509TimeRead completes the year of a UTCTime first and then goes
 * the same way. X509TimeWrite works on the text alone, without checking that it is a time.
 */
#include "netlib/pki/x509/times.h"

#include <string>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/date_pattern.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/scan.h"
#include "netlib/pki/errors.h"

namespace tarn::pki {

namespace {

constexpr char kDigitsPattern[] = "yyyyMMddHHmmss";
constexpr int64_t kMillisPerSecond = 1000, kMillisPerMinute = 60 * kMillisPerSecond;

bool BeginsWithDigits(std::string_view text, size_t count) {
  if (text.size() < count) return false;
  for (char c : text.substr(0, count))
    if (c < '0' || c > '9') return false;
  return true;
}

// Without enough digits both the text and the value stay as they are, so a caller can go on with
// the next kind of piece.
bool TakeNumber(std::string_view& text, size_t width, int* value) {
  if (!BeginsWithDigits(text, width)) return false;
  *value = ParseDecimalDigits(&text, static_cast<int>(width));
  return true;
}

// ".5" is half a second.
void TakeFraction(std::string_view& text, int* millisecond) {
  if (!text.starts_with('.')) return;
  text.remove_prefix(1);
  // The weights are 100, 10, 1 and then 0: further digits are taken off but add nothing, so
  // ".1239" is 123 milliseconds.
  for (int weight = 100; BeginsWithDigits(text, 1); weight /= 10) {
    *millisecond += (text[0] - '0') * weight;
    text.remove_prefix(1);
  }
}

// "Z", "+0100", or nothing.
bool TakeZone(std::string_view text, int64_t* minutes_east) {
  if (text.empty() || text == "Z") return true;
  int hours = 0, minutes = 0;
  const char sign = text[0];
  text.remove_prefix(1);
  // After the sign exactly four digits have to be left: "+0130" gives 90 minutes, "-0500" gives
  // -300.
  if ((sign != '+' && sign != '-') || text.size() != 4) return false;
  if (!TakeNumber(text, 2, &hours) || !TakeNumber(text, 2, &minutes)) return false;
  *minutes_east = (hours * 60 + minutes) * (sign == '+' ? 1 : -1);
  return true;
}

bool ReadTime(std::string_view text, DateFields* fields) {
  int64_t minutes_east = 0, millis = 0;
  if (!TakeNumber(text, 4, &fields->year) || !TakeNumber(text, 2, &fields->month) ||
      !TakeNumber(text, 2, &fields->day) || !TakeNumber(text, 2, &fields->hour))
    return false;
  // Seconds are looked for only behind minutes. A single digit left over is no number here, and
  // TakeZone rejects it.
  if (TakeNumber(text, 2, &fields->minute)) (void)TakeNumber(text, 2, &fields->second);
  TakeFraction(text, &fields->millisecond);
  if (!TakeZone(text, &minutes_east) || DateFieldsToUnixMillis(*fields, &millis) != 0) return false;
  // East of Greenwich clocks are ahead, so the offset is subtracted: 00:30 on 1 January with
  // "+0100" is 23:30 on 31 December in UTC.
  return minutes_east == 0 || UnixMillisToDateFields(millis - minutes_east * kMillisPerMinute, fields) == 0;
}

}  // namespace

bool TimeTextConvert(std::string_view text, const char* pattern, TimeTextZone zone, ByteString& out,
                     bool* had_zone) {
  const bool has_zone = text.ends_with('Z') || text.find_first_of("+-") != text.npos;
  // Set before the text is read, so the caller gets it even when the result is false.
  if (had_zone != nullptr) *had_zone = has_zone;
  DateFields fields;
  if (!ReadTime(text, &fields)) return false;
  // ReadTime has left UTC in the fields when there was a zone. A time without one is kept as
  // written.
  if (has_zone && zone == TimeTextZone::kLocal && !UtcFieldsToLocal(&fields, false)) return false;
  return FormatDateTimeByPattern(out, pattern, fields) == 0;
}

int X509TimeRead(ByteView contents, uint8_t tag, ByteString& text) {
  std::string time(TextOf(contents));
  if (tag == DerTag::kUtcTime) {
    // Makes sure that there is a first character to choose the century by.
    if (!BeginsWithDigits(time, 2)) return PkiError::kBadElement;
    // "49" becomes 2049 and "50" becomes 1950.
    time.insert(0, time[0] < '5' ? "20" : "19");  // RFC 5280, 4.1.2.5.1
  } else if (tag != DerTag::kGeneralizedTime) {
    return PkiError::kBadElement;
  }
  // The pattern has no place for milliseconds, so a fraction is dropped; an offset has been worked
  // in by then.
  return TimeTextConvert(time, kDigitsPattern, TimeTextZone::kUtc, text) ? 0 : int{PkiError::kBadElement};
}

// The text has to be in UTC already, in the fourteen digits, since "Z" is simply put behind it.
void X509TimeWrite(std::string_view text, DerWriter& writer) {
  if (text.empty()) return writer.Fail(Error::kBadRange);
  std::string time = std::string(text) + 'Z';
  // Compared as text: "20491231235959" sorts before "2050", and "20500101000000" after it, being
  // longer with the same beginning.
  if (text >= "2050") return writer.AppendText(time, DerTag::kGeneralizedTime);
  // Cuts off the century: "20240229235959" is written as "240229235959Z".
  writer.AppendText(std::string_view(time).substr(std::min<size_t>(2, time.size())), DerTag::kUtcTime);
}

// A negative count gives a time in the past.
int TimeTextInSeconds(int64_t seconds, ByteString& text) {
  DateFields fields;
  if (int error = UnixMillisToDateFields(GetUnixTimeMillis() + seconds * kMillisPerSecond, &fields))
    return error;
  return FormatDateTimeByPattern(text, kDigitsPattern, fields);
}

}  // namespace tarn::pki
