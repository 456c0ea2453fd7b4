#include "netlib/formats/json/component.h"

#include "netlib/formats/errors.h"

namespace tarn::formats {

void JsonComponent::Reset() {
  state_ = after_comment_ = State::kStart;
  buffer_.clear();
  dropped_ = position_ = mark_ = 0;
  escape_counter_ = 0;
  parenthesised_ = is_scalar_ = false;
  containers_.clear();
  names_.clear();
  last_type_ = JsonType::kObject;
  current_ = selected_ = nullptr;
  root_.reset();
  selected_path_.clear();
}

int JsonComponent::ResetForEvents() {
  Reset();
  options.build_dom = false;
  options.keep_input = true;
  return 1;
}

int JsonComponent::GetValueType() {
  if (!options.build_dom) return static_cast<int>(last_type_);
  const JsonNode* node = selected_ ? selected_ : current_;
  return node ? static_cast<int>(node->type) : SetError(FormatError::kNothingSelected, "Invalid JSONPath.");
}

std::string JsonComponent::GetValue() const {
  if (selected_ == nullptr) return {};
  const JsonNode& node = *selected_;
  const bool is_container = node.type == JsonType::kObject || node.type == JsonType::kArray;
  const bool is_kept = dropped_ == 0 && node.value_start <= node.end_position;
  if (!options.value_from_input || !is_container || !is_kept) return node.value;
  return std::string(Text(node.value_start, node.end_position));
}

}  // namespace tarn::formats
