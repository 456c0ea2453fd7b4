// What a query computes with: constants, properties of an entry, and what operators make of them. Conversions leave
// the value that they are given as it is, since a constant is used for every entry.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

namespace tarn::vault {

struct QueryTime {
  uint64_t units = 0;  // as in base/dates.h
};

struct QueryNull {};

using VaultValue = std::variant<QueryNull, bool, std::u16string, QueryTime, int64_t>;

inline bool IsNull(const VaultValue& value) {
  return std::holds_alternative<QueryNull>(value);
}

// Moves the text behind its blanks: all units from 1 to 32.
void VaultSkipBlanks(std::u16string_view* text);

// Both read the beginning of the text and move it behind that; kInvalidParameter leaves it.
// 0 digits = as many as there are, also behind a sign. A number too large becomes the largest.
[[nodiscard]] int VaultValueReadNumber(std::u16string_view* text, size_t most_digits, int64_t* number);
// The text up to the next quote like the one that it begins with.
[[nodiscard]] int VaultValueReadQuoted(std::u16string_view* text, std::u16string* quoted);

// kInvalidParameter when the value can't be converted. Dates are read as 2021-03-04T10:20:30.250 or 20210304, with
// as much of the time as there is.
[[nodiscard]] int VaultValueToNumber(const VaultValue& value, int64_t* number);
[[nodiscard]] int VaultValueToString(const VaultValue& value, std::u16string* text);
[[nodiscard]] int VaultValueToDateTime(const VaultValue& value, uint64_t* time);

}  // namespace tarn::vault
