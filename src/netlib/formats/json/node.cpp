#include "netlib/formats/json/node.h"

#include <vector>

namespace tarn::formats {

// Documents nest as deep as they like, so nothing here calls itself.

JsonNode::~JsonNode() {
  JsonNode* node = first_child_;
  while (node != nullptr) {
    if (node->first_child_ != nullptr) {  // hand its children up, behind it
      node->last_child_->next_ = node->next_;
      node->next_ = node->first_child_;
      node->first_child_ = nullptr;
    }
    JsonNode* next = node->next_;
    delete node;
    node = next;
  }
}

JsonNode* JsonNode::AddChild(std::unique_ptr<JsonNode> child) {
  JsonNode* node = child.release();
  node->parent_ = this;
  node->previous_ = last_child_;
  (last_child_ ? last_child_->next_ : first_child_) = node;
  last_child_ = node;
  ++child_count_;
  return node;
}

void JsonNode::RemoveChild(JsonNode* child) {
  (child->previous_ ? child->previous_->next_ : first_child_) = child->next_;
  (child->next_ ? child->next_->previous_ : last_child_) = child->previous_;
  --child_count_;
  delete child;
}

std::string JsonNode::BuildPath(void (*append)(const JsonNode&, std::string&)) const {
  std::vector<const JsonNode*> nodes;
  for (const JsonNode* node = this; node != nullptr; node = node->parent_) nodes.push_back(node);
  std::string path;
  for (; !nodes.empty(); nodes.pop_back()) append(*nodes.back(), path);
  return path;
}

std::string JsonNode::GetJsonPath() const {
  return BuildPath([](const JsonNode& node, std::string& path) {
    if (node.name.empty())
      path += node.index_text ? *node.index_text : "";
    else if (node.name == kJsonRootName)
      path += "$";
    else
      path.append("['").append(node.name).append("']");
  });
}

std::string JsonNode::GetSlashPath() const {
  return BuildPath([](const JsonNode& node, std::string& path) {
    path += "/";
    path += !node.name.empty() ? node.name : node.index_text ? *node.index_text : "";
  });
}

}  // namespace tarn::formats
