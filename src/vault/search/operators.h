// The operators and functions of queries, each with what it does. Names are found whatever the case of their letters.
#pragma once

#include <array>
#include <string_view>

#include "vault/search/value.h"

namespace tarn::vault {

// What an operator or function is applied to. Prefix operators and functions with one argument have no second one.
struct QueryOperands {
  std::array<const VaultValue*, 2> values = {};
  bool second_is_literal = false;  // a constant as it stands in the query
  bool is_pattern = false;         // the result is an operand of "like"
};

struct VaultQueryOperator {
  std::u16string_view name;  // kAnyBlanks stands for blanks, or none
  int (*apply)(const QueryOperands& operands, VaultValue* result) = nullptr;
  uint32_t arity = 0;       // 1 = it stands before its operand, 2 = between the two
  uint32_t precedence = 0;  // the lower binds tighter
  bool takes_patterns = false;
};

struct QueryFunction {
  std::u16string_view name;
  int (*apply)(const QueryOperands& arguments, VaultValue* result) = nullptr;
  uint32_t arity = 0;
};

// The operator that the text begins with, if there is one; the text moves behind it.
const VaultQueryOperator* VaultQueryMatchOperator(std::u16string_view* text, uint32_t arity);

const QueryFunction* FindQueryFunction(std::u16string_view name);

// In an escaped pattern, the unit behind this one stands for itself.
inline constexpr char16_t kLiteralMark = 0xFFFF;

// The whole text against a pattern with "%" and "_".
bool VaultMatchPercentMask(std::u16string_view text, std::u16string_view pattern);

}  // namespace tarn::vault
