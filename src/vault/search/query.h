// What a search looks for, such as: Size > 1000 and FileName like '%.txt'. Read once, then asked about each entry.
//
//   VaultQuery query;
//   if (int error = VaultQueryParse(text, &query)) return error;
//   ...
//   if (VaultQueryMatches(query, entry)) Show(entry);
//
// One thread at a time uses a query.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "vault/records/entry_records.h"
#include "vault/search/operators.h"

namespace tarn::vault {

// What a query can know of an entry.
struct QueriedEntry {
  std::u16string_view name;
  std::u16string_view folder;  // whole path; empty for the root
  char16_t separator;
  const EntryRecords& records;
  std::function<int(std::u16string* target)> get_link_target;
};

// Reads a property of the entry, or the tag of that name.
using QueryVariable = int (*)(const QueriedEntry& entry, std::u16string_view name, VaultValue* value);

// Any name that is no property's is that of a tag.
QueryVariable VaultQueryResolveEntryField(std::u16string_view name);

struct VaultQueryNode {
  VaultValue value = {};  // of a constant, or the last result
  bool is_constant = false;
  bool is_folded = false;  // a constant that was computed
  bool is_pattern = false;

  QueryVariable variable = nullptr;
  std::u16string name = {};

  int (*apply)(const QueryOperands& operands, VaultValue* result) = nullptr;
  std::vector<size_t> operands = {};  // nodes further to the front
};

struct VaultQuery {
  std::vector<VaultQueryNode> nodes;  // in the order in which they are computed; the last one is the answer
};

// kInvalidParameter for what is no query, also when that shows in a constant part: 1 / 0.
[[nodiscard]] int VaultQueryParse(std::u16string_view text, VaultQuery* query);

// kInvalidParameter when the entry's values don't suit the operators.
[[nodiscard]] int VaultQueryEvaluate(VaultQuery& query, const QueriedEntry& entry, VaultValue* result);

// An entry that the query can't be computed for doesn't match.
bool VaultQueryMatches(VaultQuery& query, const QueriedEntry& entry);

// Computes a node of which all operands are known.
[[nodiscard]] int VaultQueryEvalNode(VaultQuery& query, VaultQueryNode* node);

}  // namespace tarn::vault
