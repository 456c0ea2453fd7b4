/*
 * Walks text by pointer or view to read numbers, and finds byte patterns. StringToDouble marks out
 * sign, mantissa and exponent itself, reads the exponent through ParseDecimalDigits and leaves the
 * exact conversion to std::from_chars. Its text must end in a zero, which stops each run of
 * digits; the other two go by lengths.
 */
#include "netlib/base/text/scan.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <limits>

namespace tarn {

namespace {

constexpr bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

const char* PassDigits(const char* text) {
  while (IsDigit(*text)) ++text;
  return text;
}

// The power of ten of a number's first digit that counts, to tell a number too large from one too small.
int MagnitudeOf(const char* digits, const char* point, const char* end, int exponent) {
  // In "0.00123" the point is at 1 and the first such digit at 4, which gives -3; "123.4" gives 3.
  const char* first = std::find_if(digits, end, [](char c) { return c != '0' && c != '.'; });
  return static_cast<int>(std::clamp<int64_t>(point - first, -100'000, 100'000)) + exponent;
}

}  // namespace

int ParseDecimalDigits(std::string_view* text, int width) {
  size_t count = 0;
  size_t most = width > 0 ? static_cast<size_t>(width) : text->size();
  int64_t value = 0;
  for (; count < std::min(most, text->size()) && IsDigit((*text)[count]); ++count)
    value = std::min<int64_t>(value * 10 + ((*text)[count] - '0'), INT_MAX);
  // The view hasn't moved yet, so after -1 the caller still has the whole text.
  if (width > 0 ? count < most : text->starts_with('0')) return -1;
  text->remove_prefix(count);
  return static_cast<int>(value);
}

double StringToDouble(const char* text, const char** end) {
  const char* next = text;
  while (IsSpaceChar(*next)) ++next;
  bool negative = *next == '-';
  if (*next == '-' || *next == '+') ++next;
  const char* digits = next;
  const char* point = PassDigits(digits);
  const char* mantissa_end = *point == '.' ? PassDigits(point + 1) : point;
  // A point alone is no number, but ".5" and "5." are.
  bool has_digits = mantissa_end - digits > (*point == '.' ? 1 : 0);
  if (end) *end = has_digits ? mantissa_end : text;
  if (!has_digits) return 0;

  const char* number_end = mantissa_end;
  int exponent = 0;
  if (*mantissa_end == 'e' || *mantissa_end == 'E') {
    const char* sign = mantissa_end + 1;
    const char* exponent_digits = *sign == '-' || *sign == '+' ? sign + 1 : sign;
    std::string_view rest(exponent_digits, PassDigits(exponent_digits) - exponent_digits);
    // An e without digits isn't part of the number: "2em" is 2, with `end` at the e.
    if (!rest.empty()) {
      number_end = rest.data() + rest.size();
      // The size as width lets "1e05" through, since a width of 0 refuses a leading zero. The cap
      // keeps the sum in MagnitudeOf within an int.
      exponent = std::min(ParseDecimalDigits(&rest, static_cast<int>(rest.size())), 1'000'000);
      if (*sign == '-') exponent = -exponent;
    }
  }
  if (end) *end = number_end;
  double value = 0;
  // from_chars leaves the value alone when it is out of range, so infinity or 0 is chosen here.
  if (std::from_chars(digits, number_end, value).ec == std::errc::result_out_of_range)
    value =
        MagnitudeOf(digits, point, mantissa_end, exponent) > 0 ? std::numeric_limits<double>::infinity() : 0;
  return negative ? -value : value;
}

int FindBytes(const void* data, int data_length, const void* pattern, int pattern_length) {
  if (data_length < 0 || pattern_length < 0) return -1;
  std::string_view whole(static_cast<const char*>(data), static_cast<size_t>(data_length));
  std::string_view part(static_cast<const char*>(pattern), static_cast<size_t>(pattern_length));
  // The cast turns npos into -1. An empty pattern is found at 0.
  return static_cast<int>(whole.find(part));
}

}  // namespace tarn
