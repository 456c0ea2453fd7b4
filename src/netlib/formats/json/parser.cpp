// JsonComponent: reading. A step handles a whole run (blanks, a string, a number) as far as the input goes.
#include <cstring>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/formats/errors.h"
#include "netlib/formats/json/component.h"
#include "platform/text/text.h"

namespace tarn::formats {

namespace {

constexpr const char* kBadMarkup = "Invalid JSON markup.";
constexpr const char* kContentBehindEnd = "Unexpected content found after end of JSON document.";
constexpr size_t kLongestLiteral = 5;
constexpr char kIgnoredAtStart = '\xFF';

bool IsBlank(char c) {
  return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f';
}

bool IsNumberCharacter(char c) {
  return (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '+' || c == 'e' || c == 'E';
}

bool IsDelimiter(char c) {
  return c == ',' || c == '/' || c == ']' || c == '}';
}

// Two digits; it stops at the first character that is none.
unsigned HexPair(std::string_view digits) {
  int high = HexDigitValue(digits[0]), low = HexDigitValue(digits[1]);
  return high < 0 ? 0 : low < 0 ? high : high << 4 | low;
}

constexpr size_t kUnicodeEscape = 6;  // \u and four digits

bool IsUnicodeEscape(std::string_view text) {
  return text.size() >= kUnicodeEscape && text[0] == '\\' && text[1] == 'u';
}

char16_t UnicodeEscape(std::string_view text) {
  return static_cast<char16_t>(HexPair(text.substr(2)) << 8 | HexPair(text.substr(4)));
}

// Appends what the escape at the front stands for and returns its length. An unknown one stays as it is.
size_t AppendEscape(std::string_view text, int code_page, std::string* out) {
  if (IsUnicodeEscape(text)) {
    char16_t units[2] = {UnicodeEscape(text)};
    int count = 1;
    if ((units[0] & 0xFC00) == 0xD800 && IsUnicodeEscape(text.substr(kUnicodeEscape))) {
      units[1] = UnicodeEscape(text.substr(kUnicodeEscape));
      if ((units[1] & 0xFC00) == 0xDC00) count = 2;
    }
    char bytes[16];
    int length = platform::WideCharToMultiByte(code_page, units, count, bytes, sizeof bytes,
                                               platform::ConvertOption::kReplaceInvalid);
    const size_t escape_length = kUnicodeEscape * count;
    *out += length > 0 ? std::string_view(bytes, length) : text.substr(0, escape_length);
    return escape_length;
  }
  constexpr std::string_view kEscapes = "\"\\/bfnrt", kMeanings = "\"\\/\b\f\n\r\t";
  size_t found = text.size() < 2 ? kEscapes.npos : kEscapes.find(text[1]);
  if (found == kEscapes.npos) {
    *out += text[0];
    return 1;
  }
  *out += kMeanings[found];
  return 2;
}

}  // namespace

int JsonComponent::Fail(const char* text) {
  return SetError(FormatError::kInvalidJson, text);
}

int JsonComponent::Input(const char* text) {
  if (text != nullptr) buffer_ += text;
  while (position_ < buffer_.size())
    if (int error = ParseNext()) return error;
  if (!(options.keep_input && options.build_dom)) {
    buffer_.erase(0, mark_);
    dropped_ += mark_;
    position_ -= mark_;
    mark_ = 0;
  }
  return 0;
}

int JsonComponent::ParseNext() {
  static constexpr int (JsonComponent::*kRules[])() = {
      &JsonComponent::Start,        &JsonComponent::BeforeDocument, &JsonComponent::ExpectKey,
      &JsonComponent::ExpectValue,  &JsonComponent::InKey,          &JsonComponent::InString,
      &JsonComponent::InNumber,     &JsonComponent::InLiteral,      &JsonComponent::ExpectColon,
      &JsonComponent::AfterValue,   &JsonComponent::AfterDocument,  &JsonComponent::AfterDocument,
      &JsonComponent::CommentStart, &JsonComponent::LineComment,    &JsonComponent::BlockComment,
  };
  const auto rule = kRules[static_cast<int>(state_)];
  if (int error = (this->*rule)()) return error;
  if (state_ != State::kDocumentComplete) return 0;
  state_ = State::kAfterDocument;
  mark_ = position_;
  return FireEndDocument();
}

// False when the input ends first. The blanks stay in the buffer until they are over, to be told of as one run.
bool JsonComponent::SkipBlanks() {
  while (position_ < buffer_.size() && IsBlank(At(position_))) ++position_;
  if (position_ == buffer_.size()) return false;
  if (position_ > mark_) FireIgnorableWhitespace(Text(mark_, position_));
  mark_ = position_;
  return true;
}

void JsonComponent::BeginComment() {
  after_comment_ = state_;
  state_ = State::kCommentStart;
  mark_ = ++position_;
}

int JsonComponent::CommentStart() {
  char kind = At(position_++);
  if (kind != '/' && kind != '*') return Fail(kBadMarkup);
  state_ = kind == '/' ? State::kLineComment : State::kBlockComment;
  mark_ = position_;
  return 0;
}

int JsonComponent::LineComment() {
  size_t end = buffer_.find('\n', position_);
  position_ = mark_ = end == buffer_.npos ? buffer_.size() : end + 1;
  if (end != buffer_.npos) state_ = after_comment_;
  return 0;
}

int JsonComponent::BlockComment() {
  size_t end = buffer_.find("*/", mark_);
  if (end == buffer_.npos) {  // a last "*" may go on in the next piece
    position_ = buffer_.size();
    mark_ = std::max(mark_, position_ - (buffer_.back() == '*' ? 1 : 0));
    return 0;
  }
  position_ = mark_ = end + 2;
  state_ = after_comment_;
  return 0;
}

int JsonComponent::Start() {
  if (At(position_) == kIgnoredAtStart) {
    mark_ = ++position_;
    return 0;
  }
  parenthesised_ = At(position_) == '(';
  if (parenthesised_) mark_ = ++position_;
  state_ = State::kBeforeDocument;
  return 0;
}

int JsonComponent::BeforeDocument() {
  if (!SkipBlanks()) return 0;
  char c = At(position_);
  if (c == '/') return BeginComment(), 0;
  if (int stop = FireStartDocument()) return stop;
  if (c != '[' && c != '{') return TopLevelScalar();
  ++position_;
  return OpenContainer(true, c == '[' ? JsonType::kArray : JsonType::kObject);
}

int JsonComponent::TopLevelScalar() {
  is_scalar_ = true;
  char c = At(position_);
  if (options.build_dom) current_ = (root_ = std::make_unique<JsonNode>(InWholeInput(position_))).get();
  if (c == '"') {
    ++position_;
    last_type_ = JsonType::kString;
    state_ = State::kInString;
    if (options.build_dom) current_->type = JsonType::kString;
    return 0;
  }
  size_t end = position_;
  if (IsNumberCharacter(c)) {
    while (end < buffer_.size() && IsNumberCharacter(At(end))) ++end;
    last_type_ = JsonType::kNumber;
  } else {
    while (end < buffer_.size() && !IsBlank(At(end))) ++end;
    std::string_view literal = Text(position_, end);
    if (literal != "true" && literal != "false" && literal != "null") return Fail(kBadMarkup);
    last_type_ = literal == "null" ? JsonType::kNull : JsonType::kBoolean;
  }
  if (options.build_dom) {
    current_->type = last_type_;
    current_->end_position = InWholeInput(end);
  }
  FlushText(end);
  position_ = std::min(end + 1, buffer_.size());  // the byte behind it is not looked at
  state_ = State::kDocumentComplete;
  return 0;
}

int JsonComponent::ExpectKey() {
  if (!SkipBlanks()) return 0;
  escape_counter_ = 0;
  char c = At(position_);
  if (c == '/') return BeginComment(), 0;
  ++position_;
  if (c == '}') return CloseContainer(c, true);
  if (c != '"') return Fail(kBadMarkup);
  mark_ = position_;
  state_ = State::kInKey;
  return 0;
}

int JsonComponent::ExpectValue() {
  if (!SkipBlanks()) return 0;
  escape_counter_ = 0;
  char c = At(position_);
  if (c == '/') return BeginComment(), 0;
  if (options.build_dom) current_->value_start = InWholeInput(position_);
  ++position_;
  if (c == '"')
    state_ = State::kInString;
  else if (c == '{')
    return OpenContainer(true, JsonType::kObject);
  else if (c == '[')
    return OpenContainer(true, JsonType::kArray);
  else if (c == ']')
    return CloseContainer(c, true);
  else
    state_ = IsNumberCharacter(c) ? State::kInNumber : State::kInLiteral;
  return 0;
}

// Goes on to the quote that ends a string, and past it. False when the input ends first.
bool JsonComponent::FindQuote() {
  const char* at = buffer_.data() + position_;
  const char* end = buffer_.data() + buffer_.size();
  int counter = escape_counter_;
  bool found = false;
  for (; at < end && !found; ++at) {
    if (counter > 0)
      counter = *at == 'u' ? 4 : counter - 1;
    else if (*at == '\\')
      counter = 1;
    else
      found = *at == '"';
  }
  escape_counter_ = counter;
  position_ = at - buffer_.data();
  return found;
}

int JsonComponent::InKey() {
  if (!FindQuote()) return 0;
  std::string_view key = Text(mark_, position_ - 1);
  if (options.build_dom)
    current_->name = ProcessString(key, true);
  else
    names_.emplace_back(key);
  FireStartElement(key);
  mark_ = position_;
  state_ = State::kExpectColon;
  return 0;
}

int JsonComponent::InString() {
  if (!FindQuote()) return 0;
  FlushText(position_);
  if (!is_scalar_) return EndValue(JsonType::kString);
  if (options.build_dom) current_->end_position = InWholeInput(position_);
  state_ = State::kDocumentComplete;
  return 0;
}

int JsonComponent::InNumber() {
  while (position_ < buffer_.size() && IsNumberCharacter(At(position_))) ++position_;
  if (position_ == buffer_.size()) return 0;
  if (!IsBlank(At(position_)) && !IsDelimiter(At(position_))) return Fail(kBadMarkup);
  FlushText(position_);
  return EndValue(JsonType::kNumber);
}

int JsonComponent::InLiteral() {
  while (position_ < buffer_.size() && !IsBlank(At(position_)) && !IsDelimiter(At(position_))) {
    if (position_ - mark_ == kLongestLiteral) return Fail(kBadMarkup);
    ++position_;
  }
  if (position_ == buffer_.size()) return 0;
  std::string_view literal = Text(mark_, position_);
  bool is_boolean = EqualsIgnoreCase(literal, "true") || EqualsIgnoreCase(literal, "false");
  if (!is_boolean && !EqualsIgnoreCase(literal, "null")) return Fail(kBadMarkup);
  FlushText(position_);
  return EndValue(is_boolean ? JsonType::kBoolean : JsonType::kNull);
}

int JsonComponent::ExpectColon() {
  if (!SkipBlanks()) return 0;
  if (At(position_) == '/') return BeginComment(), 0;
  if (At(position_) != ':') return Fail(kBadMarkup);
  mark_ = ++position_;
  state_ = State::kExpectValue;
  return 0;
}

int JsonComponent::AfterValue() {
  if (!SkipBlanks()) return 0;
  char c = At(position_);
  if (c == '/') return BeginComment(), 0;
  ++position_;
  if (c == ',') return OpenContainer(false, containers_.back());
  return c == ']' || c == '}' ? CloseContainer(c, false) : Fail(kBadMarkup);
}

int JsonComponent::AfterDocument() {
  while (position_ < buffer_.size() && IsBlank(At(position_))) ++position_;
  mark_ = position_;
  if (position_ == buffer_.size()) return 0;
  char c = At(position_);
  if (c == '/') return BeginComment(), 0;
  if (c != ')' || !parenthesised_) return Fail(kContentBehindEnd);
  parenthesised_ = false;
  mark_ = ++position_;
  return 0;
}

// Begins a container's first member or element, or the next one behind a comma.
int JsonComponent::OpenContainer(bool push, JsonType type) {
  if (push) containers_.push_back(type);
  if (root_ == nullptr) {
    root_ = std::make_unique<JsonNode>(InWholeInput(position_ - 1));
    root_->name = kJsonRootName;
    current_ = root_.get();
    StartNamedElement(kJsonRootName);
  }
  if (options.build_dom) current_ = current_->AddChild(std::make_unique<JsonNode>(InWholeInput(position_)));
  if (type == JsonType::kArray) StartNamedElement("");  // a member's name comes with its key
  state_ = type == JsonType::kArray ? State::kExpectValue : State::kExpectKey;
  mark_ = position_;
  return 0;
}

// `is_empty`: a member or element was begun that never came.
int JsonComponent::CloseContainer(char bracket, bool is_empty) {
  JsonType type = bracket == ']' ? JsonType::kArray : JsonType::kObject;
  if (containers_.empty() || containers_.back() != type) return Fail(kBadMarkup);
  containers_.pop_back();
  if (is_empty) {
    if (type == JsonType::kArray) EndElement("");
    if (options.build_dom) {
      JsonNode* parent = current_->Parent();
      if (selected_ == current_) selected_ = parent;
      parent->RemoveChild(current_);
      current_ = parent;
    }
  }
  return EndValue(type);
}

int JsonComponent::EndValue(JsonType type) {
  mark_ = position_;
  state_ = containers_.empty() ? State::kDocumentComplete : State::kAfterValue;
  last_type_ = type;
  if (!options.build_dom) return EndElement(names_.empty() ? std::string() : names_.back());
  JsonNode* ended = current_;
  ended->end_position = InWholeInput(position_);
  ended->type = type;
  current_ = ended->Parent();
  return FireEndElement(ended->name);
}

void JsonComponent::StartNamedElement(std::string_view name) {
  if (!options.build_dom) names_.emplace_back(name);
  FireStartElement(name);
}

int JsonComponent::EndElement(std::string_view name) {
  if (!options.build_dom && !names_.empty()) names_.pop_back();
  return FireEndElement(name);
}

void JsonComponent::FlushText(size_t end) {
  std::string processed;
  std::string_view text = Text(mark_, end);
  if (options.string_options != 0) text = processed = ProcessString(text, false);
  FireCharacters(text);
  if (options.build_dom) current_->value = text;
  mark_ = end;
}

std::string JsonComponent::ProcessString(std::string_view text, bool is_name) const {
  if ((options.string_options & kOmitQuotes) && !is_name) {
    if (text.starts_with('"')) text.remove_prefix(1);
    if (text.ends_with('"')) text.remove_suffix(1);
  }
  if (!(options.string_options & kResolveEscapes)) return std::string(text);
  std::string resolved;
  for (size_t escape; (escape = text.find('\\')) != text.npos;) {
    resolved += text.substr(0, escape);
    text.remove_prefix(escape);
    text.remove_prefix(AppendEscape(text, GetCodePage(), &resolved));
  }
  return resolved += text;
}

}  // namespace tarn::formats
