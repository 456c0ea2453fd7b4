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
  bool has_own_text = !selected_->value.empty() || selected_->value_start < selected_->start_position;
  if (!options.value_from_input || has_own_text || selected_->end_position > buffer_.size())
    return selected_->value;
  return std::string(Text(selected_->value_start, std::max(selected_->value_start, selected_->end_position)));
}

}  // namespace tarn::formats
