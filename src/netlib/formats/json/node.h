// One value of a JSON document in its tree. A node owns its children. Positions count bytes of the whole input.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace tarn::formats {

enum class JsonType : uint8_t { kObject = 0, kArray = 1, kString = 2, kNumber = 3, kBoolean = 4, kNull = 5 };

// The name of a document's outermost object or array.
constexpr const char* kJsonRootName = "json";

class JsonNode {
 public:
  explicit JsonNode(size_t start) : start_position(start), value_start(start) {}
  JsonNode(const JsonNode&) = delete;
  JsonNode& operator=(const JsonNode&) = delete;
  ~JsonNode();

  JsonNode* Parent() const { return parent_; }
  JsonNode* Next() const { return next_; }
  JsonNode* Previous() const { return previous_; }
  JsonNode* FirstChild() const { return first_child_; }
  JsonNode* LastChild() const { return last_child_; }
  int ChildCount() const { return child_count_; }

  JsonNode* AddChild(std::unique_ptr<JsonNode> child);
  void RemoveChild(JsonNode* child);

  // "$['keys'][1]['kid']" and "/json/keys/[2]/kid". An element has an index in its path once it was selected by one.
  std::string GetJsonPath() const;
  std::string GetSlashPath() const;

  std::string name;   // of a member; empty for an element
  std::string value;  // of a string, a number or a literal
  std::unique_ptr<std::string> index_text;
  size_t start_position;
  size_t value_start;  // its opening quote, bracket or brace, or the first byte
  size_t end_position = 0;
  JsonType type = JsonType::kObject;

 private:
  std::string BuildPath(void (*append)(const JsonNode&, std::string&)) const;

  JsonNode* parent_ = nullptr;
  JsonNode* previous_ = nullptr;
  JsonNode* next_ = nullptr;
  JsonNode* first_child_ = nullptr;
  JsonNode* last_child_ = nullptr;
  int child_count_ = 0;
};

}  // namespace tarn::formats
