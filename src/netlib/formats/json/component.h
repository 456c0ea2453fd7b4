// Reads JSON, in pieces of any size, into events and a tree, and finds its values by path.
//
//   JsonComponent json;
//   json.options = {.build_dom = true, .keep_input = true, .string_options = JsonComponent::kOmitQuotes};
//   if (int error = json.Input(text)) return error;                  // kInvalidJson; the last error has the text
//   if (json.PathExists("$.keys[0].kty")) Use(json.GetValue());
//
// Beyond JSON it takes comments, a comma behind the last element, parentheses around the document, and True or NULL
// inside it. A document that stops short is no error: FireEndDocument tells that one was complete. One thread at a time.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "netlib/base/component/component_base.h"
#include "netlib/formats/json/node.h"

namespace tarn::formats {

class JsonComponent : public ComponentBase {
 public:
  enum : unsigned {
    kOmitQuotes = 1,  // of a string's text; names never have them
    kResolveEscapes = 2,
  };
  enum : int { kPathsFromText = 0, kPathsAreJsonPaths = 2 };

  // Reset leaves them alone.
  struct Options {
    bool build_dom = false;   // else there are only the events and the last value's type
    bool keep_input = false;  // so that a value can be read from it
    unsigned string_options = 0;
    bool value_from_input = false;  // GetValue gives an object's or array's own text
    int path_mode = kPathsFromText;
  };
  Options options;

  void Reset();
  int ResetForEvents();

  // The next piece of the document. After an error only Reset goes on.
  [[nodiscard]] int Input(const char* text);

  JsonNode* Root() const { return root_.get(); }
  JsonNode* Selected() const { return selected_; }
  std::string GetValue() const;  // the selected node's
  // The selected node's type, else that of the one being read. kNothingSelected when there is none.
  int GetValueType();

  // Selects a node: "$.keys[0].kty" or "/json/keys/[1]/kty". kInvalidPath when there is none.
  [[nodiscard]] int SetXPath(const char* path);
  [[nodiscard]] int EvaluatePath(const char* path, bool is_json_path, bool* found);
  bool PathExists(const char* path);  // selects it too
  const std::string& SelectedPath() const { return selected_path_; }

 protected:
  // A result other than 0 ends the reading, where a document starts or ends and where a value ends.
  virtual int FireCharacters(std::string_view) { return 0; }
  virtual int FireEndElement(std::string_view) { return 0; }
  virtual int FireIgnorableWhitespace(std::string_view) { return 0; }
  virtual int FireStartElement(std::string_view) { return 0; }
  virtual int FireStartDocument() { return 0; }
  virtual int FireEndDocument() { return 0; }

 private:
  enum class State {
    kStart,
    kBeforeDocument,
    kExpectKey,
    kExpectValue,
    kInKey,
    kInString,
    kInNumber,
    kInLiteral,
    kExpectColon,
    kAfterValue,
    kAfterDocument,
    kDocumentComplete,
    kCommentStart,
    kLineComment,
    kBlockComment,
  };

  int ParseNext();
  int Start();
  int BeforeDocument();
  int ExpectKey();
  int ExpectValue();
  int InKey();
  int InString();
  int InNumber();
  int InLiteral();
  int ExpectColon();
  int AfterValue();
  int AfterDocument();
  int CommentStart();
  int LineComment();
  int BlockComment();

  int TopLevelScalar();
  int OpenContainer(bool push, JsonType type);
  int CloseContainer(char bracket, bool is_empty);
  int EndValue(JsonType type);
  int EndElement(std::string_view name);
  void StartNamedElement(std::string_view name);
  void FlushText(size_t end);
  std::string ProcessString(std::string_view text, bool is_name) const;
  bool SkipBlanks();
  bool FindQuote();
  void BeginComment();
  int Fail(const char* text);

  char At(size_t position) const { return buffer_[position]; }
  std::string_view Text(size_t from, size_t to) const {
    return std::string_view(buffer_).substr(from, to - from);
  }
  size_t InWholeInput(size_t position) const { return dropped_ + position; }
  JsonNode* SelectNode(std::string_view path, bool is_json_path) const;

  State state_ = State::kStart;
  State after_comment_ = State::kStart;
  std::string buffer_;  // what is read or being read, behind the bytes already dropped
  size_t dropped_ = 0;
  size_t position_ = 0;  // the next byte
  size_t mark_ = 0;      // where the present token begins
  int escape_counter_ = 0;
  bool parenthesised_ = false;
  bool is_scalar_ = false;  // the whole document is one
  std::vector<JsonType> containers_;
  std::vector<std::string> names_;  // of the open elements, without a tree
  JsonType last_type_ = JsonType::kObject;
  std::unique_ptr<JsonNode> root_;
  JsonNode* current_ = nullptr;
  JsonNode* selected_ = nullptr;
  std::string selected_path_;
};

}  // namespace tarn::formats
