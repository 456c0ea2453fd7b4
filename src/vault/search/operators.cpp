#include "vault/search/operators.h"

#include <algorithm>
#include <optional>

#include "platform/text/ascii.h"
#include "vault/base/dates.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

constexpr int kUnsuitable = VaultError::kInvalidParameter;
constexpr char16_t kAnyBlanks = 0xFFFF;
constexpr uint64_t kUnitsPerDay = 864'000'000'000;

const VaultValue& Left(const QueryOperands& operands) {
  return *operands.values[0];
}
const VaultValue& Right(const QueryOperands& operands) {
  return *operands.values[1];
}

// Numbers wrap around as those of the processor do.
int64_t Wrapped(uint64_t number) {
  return static_cast<int64_t>(number);
}
uint64_t Bits(int64_t number) {
  return static_cast<uint64_t>(number);
}

// Days beyond what a time can hold lead to the first or the last one.
QueryTime MoveByDays(uint64_t time, int64_t count) {
  constexpr uint64_t kMostDays = kNoTime / kUnitsPerDay;
  const int64_t days = static_cast<int32_t>(count);
  const uint64_t distance = std::min(Bits(days < 0 ? -days : days), kMostDays) * kUnitsPerDay;
  return {days < 0 ? time - std::min(time, distance) : time + std::min(kNoTime - time, distance)};
}

template <typename Value>
int Order(const Value& left, const Value& right) {
  return left < right ? -1 : int{right < left};
}

// The right operand is converted to what the left one is. No order when one of them is NULL.
int VaultQueryCompare(const VaultValue& left, const VaultValue& right, std::optional<int>* order) {
  *order = {};
  if (IsNull(left) || IsNull(right)) return 0;
  if (const auto* number = std::get_if<int64_t>(&left)) {
    int64_t other = 0;
    if (VaultValueToNumber(right, &other) == 0) {
      *order = Order(*number, other);
      return 0;
    }
  } else if (const auto* time = std::get_if<QueryTime>(&left)) {
    uint64_t other = 0;
    if (int error = VaultValueToDateTime(right, &other)) return error;
    *order = Order(time->units, other);
    return 0;
  }
  if (!std::holds_alternative<std::u16string>(left) && !std::holds_alternative<std::u16string>(right))
    return kUnsuitable;
  std::u16string texts[2];
  if (int error = VaultValueToString(left, &texts[0])) return error;
  if (int error = VaultValueToString(right, &texts[1])) return error;
  *order = Order(texts[0], texts[1]);
  return 0;
}

template <bool kLess, bool kEqual, bool kGreater>
int Compare(const QueryOperands& operands, VaultValue* result) {
  std::optional<int> order;
  if (int error = VaultQueryCompare(Left(operands), Right(operands), &order)) return error;
  *result = QueryNull{};
  if (order) *result = *order < 0 ? kLess : *order == 0 ? kEqual : kGreater;
  return 0;
}

int Negate(const QueryOperands& operands, VaultValue* result) {
  const auto* number = std::get_if<int64_t>(&Left(operands));
  if (number == nullptr) return kUnsuitable;
  *result = Wrapped(0 - Bits(*number));
  return 0;
}

int Not(const QueryOperands& operands, VaultValue* result) {
  if (const auto* truth = std::get_if<bool>(&Left(operands))) {
    *result = !*truth;
  } else if (const auto* number = std::get_if<int64_t>(&Left(operands))) {
    *result = ~*number;
  } else {
    return kUnsuitable;
  }
  return 0;
}

int Concatenate(const VaultValue& left, const VaultValue& right, VaultValue* result) {
  std::u16string whole;
  std::u16string end;
  if (int error = VaultValueToString(left, &whole)) return error;
  if (int error = VaultValueToString(right, &end)) return error;
  *result = whole + end;
  return 0;
}

int Add(const QueryOperands& operands, VaultValue* result) {
  const VaultValue& left = Left(operands);
  const VaultValue& right = Right(operands);
  const auto* number = std::get_if<int64_t>(&left);
  const auto* left_time = std::get_if<QueryTime>(&left);
  const auto* right_time = std::get_if<QueryTime>(&right);
  int64_t other = 0;
  const bool right_is_number = VaultValueToNumber(right, &other) == 0;
  if (IsNull(left) || IsNull(right)) {
    *result = QueryNull{};
  } else if (std::holds_alternative<std::u16string>(left)) {
    return Concatenate(left, right, result);
  } else if (number != nullptr && right_is_number) {
    *result = Wrapped(Bits(*number) + Bits(other));
  } else if (number != nullptr && right_time != nullptr) {
    *result = MoveByDays(right_time->units, *number);
  } else if (left_time != nullptr && std::holds_alternative<int64_t>(right)) {
    *result = MoveByDays(left_time->units, other);
  } else if (left_time == nullptr && !right_is_number && std::holds_alternative<std::u16string>(right)) {
    return Concatenate(left, right, result);
  } else {
    return kUnsuitable;
  }
  return 0;
}

int Subtract(const QueryOperands& operands, VaultValue* result) {
  const VaultValue& right = Right(operands);
  const auto* number = std::get_if<int64_t>(&Left(operands));
  const auto* time = std::get_if<QueryTime>(&Left(operands));
  uint64_t other_time = 0;
  int64_t other = 0;
  if (IsNull(Left(operands)) || IsNull(right)) {
    *result = QueryNull{};
  } else if (time != nullptr && VaultValueToDateTime(right, &other_time) == 0) {
    *result = Wrapped(time->units / kUnitsPerDay - other_time / kUnitsPerDay);
  } else if ((number == nullptr && time == nullptr) || VaultValueToNumber(right, &other) != 0) {
    return kUnsuitable;
  } else if (time != nullptr) {
    *result = MoveByDays(time->units, -int64_t{static_cast<int32_t>(other)});
  } else {
    *result = Wrapped(Bits(*number) - Bits(other));
  }
  return 0;
}

int Multiply(int64_t left, int64_t right, int64_t* result) {
  *result = Wrapped(Bits(left) * Bits(right));
  return 0;
}

int Divide(int64_t left, int64_t right, int64_t* result) {
  if (right == 0) return kUnsuitable;
  *result = right == -1 ? Wrapped(0 - Bits(left)) : left / right;  // the smallest number has no opposite
  return 0;
}

int BitAnd(int64_t left, int64_t right, int64_t* result) {
  *result = left & right;
  return 0;
}

int BitOr(int64_t left, int64_t right, int64_t* result) {
  *result = left | right;
  return 0;
}

template <int (*kCompute)(int64_t left, int64_t right, int64_t* result)>
int Calculate(const QueryOperands& operands, VaultValue* result) {
  if (IsNull(Left(operands)) || IsNull(Right(operands))) {
    *result = QueryNull{};
    return 0;
  }
  const auto* number = std::get_if<int64_t>(&Left(operands));
  int64_t other = 0;
  int64_t computed = 0;
  if (number == nullptr) return kUnsuitable;
  if (int error = VaultValueToNumber(Right(operands), &other)) return error;
  if (int error = kCompute(*number, other, &computed)) return error;
  *result = computed;
  return 0;
}

template <bool kBoth, int (*kCompute)(int64_t left, int64_t right, int64_t* result)>
int Combine(const QueryOperands& operands, VaultValue* result) {
  const auto* left = std::get_if<bool>(&Left(operands));
  const auto* right = std::get_if<bool>(&Right(operands));
  if (left == nullptr || right == nullptr) return Calculate<kCompute>(operands, result);
  *result = kBoth ? *left && *right : *left || *right;
  return 0;
}

template <bool kWanted>
int Like(const QueryOperands& operands, VaultValue* result) {
  if (IsNull(Left(operands)) || IsNull(Right(operands))) {
    *result = QueryNull{};
    return 0;
  }
  const auto* pattern = std::get_if<std::u16string>(&Right(operands));
  std::u16string text;
  if (pattern == nullptr) return kUnsuitable;
  if (int error = VaultValueToString(Left(operands), &text)) return error;
  *result = VaultMatchPercentMask(text, *pattern) == kWanted;
  return 0;
}

int Escape(const QueryOperands& operands, VaultValue* result) {
  const auto* escape = std::get_if<std::u16string>(&Right(operands));
  if (!operands.is_pattern || escape == nullptr || escape->size() > 1) return kUnsuitable;
  std::u16string pattern;
  if (int error = VaultValueToString(Left(operands), &pattern)) return error;
  for (size_t i = 0; !escape->empty() && i < pattern.size(); ++i) {
    if (pattern[i] != escape->front()) continue;
    pattern[i] = kLiteralMark;
    if (++i == pattern.size()) return kUnsuitable;
  }
  *result = std::move(pattern);
  return 0;
}

template <bool kWanted>
int Is(const QueryOperands& operands, VaultValue* result) {
  if (!operands.second_is_literal) return kUnsuitable;
  const auto* truth = std::get_if<bool>(&Left(operands));
  const auto* literal = std::get_if<bool>(&Right(operands));
  if (IsNull(Right(operands))) {
    *result = IsNull(Left(operands)) == kWanted;
  } else if (truth != nullptr && literal != nullptr) {
    *result = (*truth == *literal) == kWanted;
  } else {
    return kUnsuitable;
  }
  return 0;
}

int ToDateTime(const QueryOperands& operands, VaultValue* result) {
  QueryTime time;
  if (int error = VaultValueToDateTime(Left(operands), &time.units)) return error;
  *result = time;
  return 0;
}

template <bool kWanted>
int TestNull(const QueryOperands& arguments, VaultValue* result) {
  *result = IsNull(Left(arguments)) == kWanted;
  return 0;
}

template <int kOutcome>
int Choose(const QueryOperands& arguments, VaultValue* result) {
  std::optional<int> order;
  if (int error = VaultQueryCompare(Left(arguments), Right(arguments), &order)) return error;
  *result = order && (*order == 0 || *order == kOutcome) ? Left(arguments) : Right(arguments);
  return 0;
}

constexpr auto kEqual = Compare<false, true, false>;
constexpr auto kDiffers = Compare<true, false, true>;
constexpr auto kAnd = Combine<true, BitAnd>;
constexpr auto kOr = Combine<false, BitOr>;

// The first that the text begins with is meant.
constexpr VaultQueryOperator kOperators[] = {
    // name, what it does, arity, precedence
    {u"not\xFFFFlike", Like<false>, 2, 3, true},
    {u"is\xFFFFnot", Is<false>, 2, 3},
    {u"escape", Escape, 2, 0},
    {u"like", Like<true>, 2, 3, true},
    {u"not", Not, 1, 0},
    {u"and", kAnd, 2, 5},
    {u"is", Is<true>, 2, 3},
    {u"==", kEqual, 2, 3},
    {u"!=", kDiffers, 2, 3},
    {u"<>", kDiffers, 2, 3},
    {u">=", Compare<false, true, true>, 2, 3},
    {u"<=", Compare<true, true, false>, 2, 3},
    {u"or", kOr, 2, 6},
    {u"-", Negate, 1, 0},
    {u"-", Subtract, 2, 2},
    {u"+", Add, 2, 2},
    {u"*", Calculate<Multiply>, 2, 1},
    {u"/", Calculate<Divide>, 2, 1},
    {u"=", kEqual, 2, 3},
    {u">", Compare<false, false, true>, 2, 3},
    {u"<", Compare<true, false, false>, 2, 3},
    {u"!", Not, 1, 0},
    {u"~", Not, 1, 0},
    {u"&", kAnd, 2, 5},
    {u"|", kOr, 2, 6},
    {u"D", ToDateTime, 1, 0},
};

constexpr QueryFunction kFunctions[] = {
    {u"IsNull", TestNull<true>, 1},
    {u"IsNotNull", TestNull<false>, 1},
    {u"Min", Choose<-1>, 2},
    {u"Max", Choose<1>, 2},
};

bool IsLetter(char16_t unit) {
  const char16_t lower = platform::ToLowerAscii(unit);
  return lower >= u'a' && lower <= u'z';
}

bool GoesOnAWord(char16_t unit) {
  return IsLetter(unit) || (unit >= u'0' && unit <= u'9') || unit == u'_' || unit > 0x7F;
}

bool BeginsWith(std::u16string_view* text, std::u16string_view name) {
  std::u16string_view rest = *text;
  for (char16_t unit : name) {
    if (unit == kAnyBlanks) {
      VaultSkipBlanks(&rest);
      continue;
    }
    if (rest.empty() || platform::ToLowerAscii(rest.front()) != platform::ToLowerAscii(unit)) return false;
    rest.remove_prefix(1);
  }
  // Tags can have names like "Note" and "Department".
  if (rest.empty() || (IsLetter(name.back()) && GoesOnAWord(rest.front()))) return false;
  *text = rest;
  return true;
}

}  // namespace

const VaultQueryOperator* VaultQueryMatchOperator(std::u16string_view* text, uint32_t arity) {
  for (const VaultQueryOperator& row : kOperators)
    if (row.arity == arity && BeginsWith(text, row.name)) return &row;
  return nullptr;
}

const QueryFunction* FindQueryFunction(std::u16string_view name) {
  for (const QueryFunction& function : kFunctions)
    if (platform::EqualsIgnoreCase(name, function.name)) return &function;
  return nullptr;
}

// When the text goes another way than the pattern, only the last "%" has to take more.
bool VaultMatchPercentMask(std::u16string_view text, std::u16string_view pattern) {
  size_t at = 0;
  size_t in_text = 0;
  size_t behind_percent = pattern.npos;
  size_t taken_up_to = 0;
  while (in_text < text.size() || at < pattern.size()) {
    if (at < pattern.size() && pattern[at] == u'%') {
      behind_percent = ++at;
      taken_up_to = in_text;
      continue;
    }
    const bool is_literal = at + 1 < pattern.size() && pattern[at] == kLiteralMark;
    const size_t unit = at + (is_literal ? 1 : 0);
    if (in_text < text.size() && unit < pattern.size() &&
        (text[in_text] == pattern[unit] || (!is_literal && pattern[unit] == u'_'))) {
      at = unit + 1;
      ++in_text;
      continue;
    }
    if (behind_percent == pattern.npos || taken_up_to >= text.size()) return false;
    at = behind_percent;
    in_text = ++taken_up_to;
  }
  return true;
}

}  // namespace tarn::vault
