#include "netlib/formats/xml/reader.h"

#include "netlib/base/errors.h"
#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

struct ErrorRow {
  int code;
  const char* text;
};
constexpr ErrorRow kErrors[] = {
    {Error::kOutOfMemory, "Out of memory."},
    {FormatError::kUnbalancedTag, "Unbalanced element tag."},
    {FormatError::kUnknownElementPrefix, "Unknown element prefix (can't find namespace)."},
    {FormatError::kUnknownAttributePrefix, "Unknown attribute prefix (can't find namespace)."},
    {FormatError::kInvalidXml, "Invalid XML markup."},
    {FormatError::kInvalidEndState, "Invalid end state for parser."},
    {FormatError::kUnbalancedDocument, "Document contains unbalanced elements."},
    {FormatError::kNothingSelected, "Invalid XPath."},
    {FormatError::kNoSuchChild, "No such child."},
    {FormatError::kOtherTopElement, "Top element does not match start of path."},
    {FormatError::kNoDomTree, "DOM tree unavailable (set BuildDOM to TRUE and reparse)."},
    {FormatError::kSeveralRoots, "Invalid XML: the document has more than one root element."},
    {FormatError::kTextOutsideRoot, "Invalid XML: the document contains text outside the root element."},
    {FormatError::kNoOriginalText, "Subtree not available unless KeepOriginalText is set."},
};

constexpr size_t kLongestKept = 0x7FFFFFFF;  // records hold positions of 32 bits

}  // namespace

int XmlReader::SetErrorCode(int code) {
  error_text_ = "xmlpimpl: unknown error";
  for (const ErrorRow& row : kErrors)
    if (row.code == code) error_text_ = row.text;
  return code;
}

int XmlReader::Fail(int code, std::string text) {
  error_text_ = std::move(text);
  return code;
}

void XmlReader::Reset() {
  input_.Reset();
  state_ = State::kText;
  start_ = blank_end_ = token_start_ = token_end_ = name_end_ = 0;
  attribute_start_ = attribute_end_ = reference_start_ = content_start_ = 0;
  in_script_ = saw_markup_ = value_has_references_ = false;
  attributes_.Clear();
  elements_.Clear();
  namespaces_.Clear();
  dom_.Clear();
  selected_path_.clear();
  error_text_.clear();
}

int XmlReader::Input(std::string_view bytes) {
  if (!options.keep_original_text) input_.DropBefore(content_start_ != 0 ? content_start_ : start_);
  input_.Append(bytes);
  if (options.build_dom && input_.End() > kLongestKept) return SetErrorCode(Error::kOutOfMemory);
  while (!input_.IsOver())
    if (int error = Parse()) return error == Error::kOutOfMemory ? SetErrorCode(error) : error;
  return 0;
}

int XmlReader::InputText(const char* text) {
  if (input_.IsUtf16()) return Fail(FormatError::kNotSupported, "UTF-16 support not currently available.");
  return Input(text ? text : "");
}

int XmlReader::Parse() {
  static constexpr int (XmlReader::*kRules[])() = {
      &XmlReader::Text,
      &XmlReader::SecondByte,
      &XmlReader::Reference,
      &XmlReader::AfterTag,
      &XmlReader::Markup,
      &XmlReader::TagName,
      &XmlReader::InTag,
      &XmlReader::AttributeName,
      &XmlReader::AfterAttributeName,
      &XmlReader::BeforeValue,
      &XmlReader::QuotedValue,
      &XmlReader::UnquotedValue,
      &XmlReader::EndTagName,
      &XmlReader::AfterEndTagName,
      &XmlReader::InEndTag,
      &XmlReader::DeclarationStart,
      &XmlReader::CommentStart,
      &XmlReader::Comment,
      &XmlReader::Declaration,
      &XmlReader::SectionKeyword,
      &XmlReader::Section,
      &XmlReader::Instruction,
  };
  const auto rule = kRules[static_cast<int>(state_)];
  return (this->*rule)();
}

int XmlReader::Finish(bool require_markup) {
  bool at_rest = state_ == State::kText || state_ == State::kAfterTag;
  size_t end = at_rest ? input_.position : start_;
  if (state_ == State::kReference && after_reference_ == State::kText)
    end = reference_start_ - 1 > start_ ? reference_start_ - 1 : input_.position;
  if (int error = DeliverBeforeMarkup(end)) return error;
  if (options.validate && elements_.Count() > 0) return SetErrorCode(FormatError::kUnbalancedDocument);
  if (options.build_dom) {
    int roots = dom_.CountTopElements();
    if (require_markup && roots == 0)
      return Fail(FormatError::kNoDomTree, "DOM tree unavailable: no XML markup was found in input text.");
    if (!options.allow_more_than_one_root && roots != 1) return SetErrorCode(FormatError::kSeveralRoots);
  }
  if (!at_rest) return SetErrorCode(FormatError::kInvalidEndState);
  if (options.validate && !saw_markup_)
    return Fail(FormatError::kInvalidEndState, "no XML markup was found in input text.");
  saw_markup_ = false;
  return 0;
}

std::string_view XmlReader::OriginalText(size_t from, size_t to) const {
  bool is_kept = from >= input_.FirstKept() && from <= to && to <= input_.End();
  return is_kept ? input_.Range(from, to) : std::string_view();
}

}  // namespace tarn::formats
