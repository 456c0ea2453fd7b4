// XmlReader: comments, declarations, sections and processing instructions.
#include <algorithm>

#include "netlib/base/text/scan.h"
#include "netlib/formats/errors.h"
#include "netlib/formats/xml/reader.h"

namespace tarn::formats {

void XmlReader::EndMarkup(State next) {
  start_ = input_.position;
  state_ = next;
}

// Behind "<!".
int XmlReader::DeclarationStart() {
  char c = input_.Take();
  part_end_ = {};
  in_dtd_ = false;
  if (c == '>') {
    EndMarkup(State::kAfterTag);
  } else if (c == '-') {
    state_ = State::kCommentStart;
  } else if (c == '[' && !options.html_comments) {
    token_start_ = input_.position;
    state_ = State::kSectionKeyword;
  } else {
    state_ = State::kDeclaration;
  }
  return 0;
}

int XmlReader::CommentStart() {
  if (input_.At(input_.position) != '-') {
    state_ = State::kDeclaration;
    return 0;
  }
  token_start_ = ++input_.position;
  repeated_ = 0;
  state_ = State::kComment;
  return 0;
}

// Goes on behind the ">" that follows two of a character, if it has come.
int XmlReader::FindEnd(char repeated, bool* found) {
  const bool may_repeat = state_ != State::kComment || options.html_comments;
  while (!input_.IsOver()) {
    if (repeated_ == 0 && !input_.Skip([=](char c) { return c != repeated; })) return 0;
    char c = input_.Take();
    *found = c == '>' && repeated_ == 2;
    if (*found) return 0;
    if (repeated_ == 2 && !may_repeat) return SetErrorCode(FormatError::kInvalidXml);
    repeated_ = c == repeated ? std::min(repeated_ + 1, 2) : 0;
  }
  return 0;
}

int XmlReader::Comment() {
  constexpr int kEnd = 3;  // "-->"
  bool found = false;
  if (int error = FindEnd('-', &found)) return error;
  if (!found) return 0;
  std::string_view text = input_.Range(token_start_, input_.position - kEnd);
  if (int stop = Events().FireComment(text)) return stop;
  EndMarkup(State::kAfterTag);
  return 0;
}

int XmlReader::Declaration() {
  constexpr std::string_view kDelimiters = ">\"'[]-?";
  while (!input_.IsOver()) {
    if (!part_end_.empty()) {
      if (!input_.Skip([last = part_end_.back()](char c) { return c != last; })) return 0;
      ++input_.position;
      if (input_.Range(part_start_, input_.position).ends_with(part_end_)) part_end_ = {};
      continue;
    }
    if (!input_.Skip([=](char c) { return kDelimiters.find(c) == kDelimiters.npos; })) return 0;
    const char c = input_.Take();
    const std::string_view text = input_.Range(token_start_, input_.position - 1);
    if (c == '>' && !in_dtd_) {
      if (int stop = Events().FireMeta(text)) return stop;
      EndMarkup(State::kAfterTag);
      return 0;
    }
    part_start_ = input_.position;
    part_end_ = PartEnd(c, text);
  }
  return 0;
}

// What ends the part of a declaration that begins with `c`, behind `text`; empty when none begins. The brackets of a
// DOCTYPE hold declarations, with quoted texts, comments and instructions of their own.
std::string_view XmlReader::PartEnd(char c, std::string_view text) {
  if (c == '"') return "\"";
  if (c == '\'') return "'";
  if (c == '[' && !in_dtd_) {
    in_dtd_ = text.starts_with("DOCTYPE");
    return in_dtd_ ? "" : "]";
  }
  if (!in_dtd_) return "";
  if (c == ']') in_dtd_ = false;
  if (c == '-' && text.ends_with("<!-")) return "-->";
  if (c == '?' && text.ends_with('<')) return "?>";
  return "";
}

// Behind "<![".
int XmlReader::SectionKeyword() {
  if (!input_.Skip([](char c) { return c != '['; })) return 0;
  token_end_ = input_.position++;
  repeated_ = 0;
  state_ = State::kSection;
  return 0;
}

int XmlReader::Section() {
  constexpr int kEnd = 3;  // "]]>"
  bool found = false;
  if (int error = FindEnd(']', &found)) return error;
  if (!found) return 0;
  std::string_view keyword = input_.Range(token_start_, token_end_);
  while (keyword.starts_with(' ')) keyword.remove_prefix(1);
  while (keyword.ends_with(' ')) keyword.remove_suffix(1);
  std::string_view content = input_.Range(token_end_ + 1, input_.position - kEnd);
  if (int stop = Events().FireSpecialSection(keyword, content)) return stop;
  if (options.build_dom && elements_.Count() > 0 && keyword == "CDATA") elements_.Top().value += content;
  EndMarkup(State::kText);
  return 0;
}

int XmlReader::Instruction() {
  while (input_.Skip([](char c) { return c != '>'; })) {
    size_t end = input_.position++;
    bool has_mark = input_.At(end - 1) == '?';
    if (options.validate && !has_mark) continue;
    std::string_view text = input_.Range(token_start_, std::max(token_start_, end - has_mark));
    if (int stop = Events().FirePI(text)) return stop;
    ReadEncoding(text);
    EndMarkup(State::kAfterTag);
    return 0;
  }
  return 0;
}

void XmlReader::ReadEncoding(std::string_view instruction) {
  constexpr std::string_view kAttribute = " encoding";
  size_t found = instruction.find(kAttribute);
  if (found == instruction.npos) return;
  std::string value;  // without blanks, it is ="name" and what follows
  for (char c : instruction.substr(found + kAttribute.size()))
    if (!IsSpaceChar(c)) value += c;
  if (value.size() < 2 || value[0] != '=' || (value[1] != '"' && value[1] != '\'')) return;
  size_t end = value.find(value[1], 2);
  if (end != value.npos) SetInputEncoding(value.substr(2, end - 2));
}

}  // namespace tarn::formats
