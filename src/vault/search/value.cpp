/*
 * Reads numbers, quoted texts and dates from UTF-16 text, and converts query values to a number, a
 * text or a time. The readers move the view past what they used, so they can be called one after
 * the other; a conversion from text fails when anything but blanks is left. VaultValueReadNumber
 * reads the digits for all of them, dates included. The public functions write their result only
 * on success.
 */
#include "vault/search/value.h"

#include <limits>

#include "vault/base/dates.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

bool IsDigit(char16_t unit) {
  return unit >= u'0' && unit <= u'9';
}

bool Take(std::u16string_view* text, char16_t unit) {
  if (text->empty() || text->front() != unit) return false;
  text->remove_prefix(1);
  return true;
}

// The limit must not be 0, which would allow a sign and any number of digits. With the 4 digits at
// most that are asked for here, the cast loses nothing.
bool TakeDigits(std::u16string_view* text, size_t most, uint32_t* number) {
  int64_t read = 0;
  if (VaultValueReadNumber(text, most, &read) != 0) return false;
  *number = static_cast<uint32_t>(read);
  return true;
}

bool ReadDate(std::u16string_view* text, VaultDateTime* fields) {
  if (!TakeDigits(text, 4, &fields->year)) return false;
  // A separator ends a short field, so 2021-3-4 can be read; in 20210304 the widths 4, 2 and 2
  // divide the digits. A second "-" is taken only after a first one, so 202103-04 fails.
  const bool has_separators = Take(text, u'-');
  if (!TakeDigits(text, 2, &fields->month)) return false;
  if (has_separators) Take(text, u'-');
  return TakeDigits(text, 2, &fields->day);
}

bool ReadTimeOfDay(std::u16string_view* text, VaultDateTime* fields) {
  if (!TakeDigits(text, 2, &fields->hour)) return false;
  const bool has_separators = Take(text, u':');
  // From the minutes on, parts may be absent: "10" and "10:20" are both times. Anything else that
  // stands here is left in the text, and ReadDateTime refuses it for that.
  if (!TakeDigits(text, 2, &fields->minute)) return true;
  if (has_separators) Take(text, u':');
  if (!TakeDigits(text, 2, &fields->second)) return true;
  return !Take(text, u'.') || TakeDigits(text, 3, &fields->millisecond);
}

bool ReadDateTime(std::u16string_view text, uint64_t* time) {
  VaultDateTime fields;
  VaultSkipBlanks(&text);
  if (!ReadDate(&text, &fields)) return false;
  // A digit right behind the day begins the time as well: in 20210304102030 the day takes no more
  // than 2 digits, which leaves 102030.
  const bool has_time =
      Take(&text, u'T') || Take(&text, u't') || Take(&text, u' ') || (!text.empty() && IsDigit(text.front()));
  if (has_time && !ReadTimeOfDay(&text, &fields)) return false;
  VaultSkipBlanks(&text);
  return text.empty() && VaultEncodeDateTime(fields, time);
}

}  // namespace

void VaultSkipBlanks(std::u16string_view* text) {
  while (!text->empty() && text->front() >= 1 && text->front() <= u' ') text->remove_prefix(1);
}

int VaultValueReadNumber(std::u16string_view* text, size_t most_digits, int64_t* number) {
  constexpr uint64_t kLargest = std::numeric_limits<int64_t>::max();
  // A copy, so that "-x" fails with its sign still in the caller's text.
  std::u16string_view rest = *text;
  const bool is_negative = most_digits == 0 && Take(&rest, u'-');
  if (most_digits == 0 && !is_negative) Take(&rest, u'+');
  // The smallest int64_t is one further from 0 than the largest, so the digits of a negative
  // number may reach 9223372036854775808.
  const uint64_t limit = kLargest + (is_negative ? 1 : 0);
  uint64_t read = 0;
  size_t digits = 0;
  for (; !rest.empty() && IsDigit(rest.front()) && (most_digits == 0 || digits < most_digits); ++digits) {
    const uint64_t digit = rest.front() - u'0';
    // Tests for overflow without causing it. With 922337203685477580 read and an 8 next, (limit -
    // 8) / 10 ends in 579 for a positive number, so the result becomes the limit. It stays there
    // while the remaining digits are still consumed.
    read = read > (limit - digit) / 10 ? limit : read * 10 + digit;
    rest.remove_prefix(1);
  }
  if (digits == 0) return VaultError::kInvalidParameter;
  *number = static_cast<int64_t>(is_negative ? 0 - read : read);
  *text = rest;
  return 0;
}

int VaultValueReadQuoted(std::u16string_view* text, std::u16string* quoted) {
  // The search starts behind the opening quote: for 'a' end is 2, so one unit is copied and three
  // are removed. Two quotes in a row give an empty text. There is no escape, but the other kind of
  // quote can stand inside.
  const size_t end = text->empty() ? text->npos : text->find(text->front(), 1);
  if (end == text->npos) return VaultError::kInvalidParameter;
  *quoted = text->substr(1, end - 1);
  text->remove_prefix(end + 1);
  return 0;
}

int VaultValueToNumber(const VaultValue& value, int64_t* number) {
  if (const auto* is = std::get_if<int64_t>(&value)) {
    *number = *is;
    return 0;
  }
  const auto* text = std::get_if<std::u16string>(&value);
  if (text == nullptr) return VaultError::kInvalidParameter;
  std::u16string_view rest = *text;
  int64_t read = 0;
  VaultSkipBlanks(&rest);
  if (int error = VaultValueReadNumber(&rest, 0, &read)) return error;
  VaultSkipBlanks(&rest);
  // "12 apples" is refused, though it begins with a number.
  if (!rest.empty()) return VaultError::kInvalidParameter;
  *number = read;
  return 0;
}

int VaultValueToString(const VaultValue& value, std::u16string* text) {
  // Refused first, so that the last branch below is left to QueryNull alone.
  if (std::holds_alternative<QueryTime>(value)) return VaultError::kInvalidParameter;
  if (const auto* is = std::get_if<std::u16string>(&value)) {
    *text = *is;
  } else if (const auto* number = std::get_if<int64_t>(&value)) {
    const std::string digits = std::to_string(*number);
    text->assign(digits.begin(), digits.end());
  } else if (const auto* truth = std::get_if<bool>(&value)) {
    *text = *truth ? u"True" : u"False";
  } else {
    *text = u"NULL";
  }
  return 0;
}

int VaultValueToDateTime(const VaultValue& value, uint64_t* time) {
  if (const auto* is = std::get_if<QueryTime>(&value)) {
    *time = is->units;
    return 0;
  }
  // A plain number is not taken for time units; besides a time, only text can be converted.
  const auto* text = std::get_if<std::u16string>(&value);
  uint64_t read = 0;
  if (text == nullptr || !ReadDateTime(*text, &read)) return VaultError::kInvalidParameter;
  *time = read;
  return 0;
}

}  // namespace tarn::vault
