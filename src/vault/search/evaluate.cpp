#include "vault/search/query.h"

namespace tarn::vault {

int VaultQueryEvalNode(VaultQuery& query, VaultQueryNode* node) {
  QueryOperands operands{.is_pattern = node->is_pattern};
  for (size_t i = 0; i < node->operands.size(); ++i)
    operands.values.at(i) = &query.nodes[node->operands[i]].value;
  const VaultQueryNode& last = query.nodes[node->operands.back()];
  operands.second_is_literal = last.is_constant && !last.is_folded;
  return node->apply(operands, &node->value);
}

int VaultQueryEvaluate(VaultQuery& query, const QueriedEntry& entry, VaultValue* result) {
  for (VaultQueryNode& node : query.nodes) {
    if (node.is_constant) continue;
    const int error = node.variable != nullptr ? node.variable(entry, node.name, &node.value)
                                               : VaultQueryEvalNode(query, &node);
    if (error != 0) return error;
  }
  *result = query.nodes.back().value;
  return 0;
}

bool VaultQueryMatches(VaultQuery& query, const QueriedEntry& entry) {
  VaultValue result;
  if (VaultQueryEvaluate(query, entry, &result) != 0) return false;
  const auto* truth = std::get_if<bool>(&result);
  return truth != nullptr && *truth;
}

}  // namespace tarn::vault
