// XmlReader: elements and their attributes.
#include "netlib/base/text/text_helpers.h"
#include "netlib/formats/errors.h"
#include "netlib/formats/xml/reader.h"

namespace tarn::formats {

using Characters = XmlCharacters;

namespace {

constexpr std::string_view kDeclaration = "xmlns";
constexpr const char* kScript = "SCRIPT";

}  // namespace

// Looks at the character behind "<" without taking it, as TagName needs it. In lenient reading the
// "<" of "a < b" becomes text again.
int XmlReader::Markup() {
  char c = input_.At(input_.position);
  if (input_.characters.Is(c, Characters::kNameStart) || c == '!' || c == '/' || c == '?') {
    state_ = State::kTagName;
    return 0;
  }
  if (IsStrict() && options.validate_less_than_sign)
    return Fail(FormatError::kInvalidXml, "Unescaped character < in the XML");
  state_ = State::kText;
  return 0;
}

int XmlReader::TagName() {
  // When the piece ends within the name, the state stays as it is and the next piece goes on from
  // here. The other states wait in the same way.
  if (!input_.SkipWhile(Characters::kNameCharacter)) return 0;
  name_end_ = input_.position;
  char c = input_.Take();
  token_start_ = input_.position;
  if (c == '!') {
    state_ = State::kDeclarationStart;
  } else if (c == '?') {
    // For "</" no name was skipped, so name_end_ is right behind the "<". In "<br/>" the slash
    // comes after a name, which makes it a start tag.
    state_ = State::kInstruction;
  } else if (c == '/' && name_end_ == start_ + 1) {
    state_ = State::kEndTagName;
  } else if (in_script_) {
    // Within a script "<b" is text. The character behind the name is given back, to be read as
    // text itself.
    state_ = State::kText;
    --input_.position;
  } else {
    // This comes before the attributes, since StoreAttribute may append prefix records, and those
    // stand before the element's own record.
    if (options.build_dom) dom_.BeginElement();
    state_ = State::kInTag;
    // InTag has to meet the ">" itself to end the tag. A slash stays taken, as EndStartTag looks
    // back for it.
    if (c == '>') --input_.position;
  }
  return 0;
}

// Between attributes.
int XmlReader::InTag() {
  // A slash is passed over like a blank. Whether it makes the element empty is decided in
  // EndStartTag.
  if (!input_.Skip([this](char c) { return c == '/' || input_.characters.Is(c, Characters::kBlank); }))
    return 0;
  attribute_start_ = input_.position;
  // Takes the first character of the name as well, so AttributeName begins with the second.
  char c = input_.Take();
  if (c == '>') return EndStartTag();
  if (IsStrict() && !input_.characters.Is(c, Characters::kNameStart)) return FailAttributeName(c);
  state_ = State::kAttributeName;
  return 0;
}

int XmlReader::FailAttributeName(char c) {
  return Fail(FormatError::kInvalidXml,
              std::string("Invalid character ") + c + " used as the Attribute Name");
}

int XmlReader::AttributeName() {
  // Only what this call adds is checked, even when the name goes on in the next piece; earlier
  // parts were checked when they came.
  size_t from = input_.position;
  bool is_over = !input_.SkipUntil(Characters::kBlank | Characters::kEndsAttributeName);
  if (IsStrict())
    for (char c : input_.Range(from, input_.position))
      if (!input_.characters.Is(c, Characters::kNameCharacter)) return FailAttributeName(c);
  if (is_over) return 0;
  attribute_end_ = input_.position;
  state_ = State::kAfterAttributeName;
  return 0;
}

int XmlReader::AfterAttributeName() {
  if (!input_.SkipWhile(Characters::kBlank)) return 0;
  char c = input_.At(input_.position);
  if (c == '=') {
    token_start_ = ++input_.position;
    state_ = State::kBeforeValue;
    return 0;
  }
  // An attribute without "=", such as the first in "<input checked disabled>", gets an empty
  // value. It must be stored before attribute_start_ moves on to the next name, because the name
  // is read by its positions.
  if (int error = StoreAttribute("")) return error;
  state_ = State::kInTag;
  if (c == '/' || c == '>') return 0;
  attribute_start_ = input_.position++;
  state_ = State::kAttributeName;
  return 0;
}

int XmlReader::BeforeValue() {
  if (!input_.SkipWhile(Characters::kBlank)) return 0;
  char c = input_.At(input_.position);
  if (c == '>') {
    // Without validation the value of "<a b= >" is the blank behind the "=". The ">" is not taken,
    // so InTag ends the tag with it.
    if (options.validate) return SetErrorCode(FormatError::kInvalidXml);
    state_ = State::kInTag;
    return StoreAttribute(input_.Range(token_start_, input_.position));
  }
  bool is_quoted = c == '"' || c == '\'';
  if (is_quoted) {
    // Keeping the quote that opened the value lets the other kind stand inside it.
    closing_ = c;
    ++input_.position;
  }
  token_start_ = input_.position;
  state_ = is_quoted ? State::kQuotedValue : State::kUnquotedValue;
  return 0;
}

int XmlReader::QuotedValue() {
  if (!input_.Skip([closing = closing_](char c) { return c != closing && c != '&'; })) return 0;
  // Noted before Take, so that the closing quote is no part of the value.
  size_t end = input_.position;
  if (input_.Take() == '&') return BeginReference(State::kQuotedValue);
  state_ = State::kInTag;
  return StoreAttribute(ValueText(end));
}

int XmlReader::UnquotedValue() {
  if (!input_.Skip(
          [this](char c) { return c != '>' && c != '&' && !input_.characters.Is(c, Characters::kBlank); }))
    return 0;
  size_t end = input_.position;
  char c = input_.At(end);
  if (c == '&') {
    ++input_.position;
    return BeginReference(State::kUnquotedValue);
  }
  // In "<a b=c/>" the value is "c". The position stays at the ">", so EndStartTag still finds the
  // slash before it and treats the element as empty.
  if (c == '>' && end > token_start_ && input_.At(end - 1) == '/') --end;  // it ends the tag
  state_ = State::kInTag;
  return StoreAttribute(ValueText(end));
}

// With references, value_ holds what was resolved so far and gets the rest added here; else the
// value is a view of the input. Either way it has to be used before the next value is read.
std::string_view XmlReader::ValueText(size_t end) {
  std::string_view last = input_.Range(token_start_, end);
  return value_has_references_ ? value_ += last : last;
}

int XmlReader::StoreAttribute(std::string_view value) {
  value_has_references_ = false;
  std::string_view name = input_.Range(attribute_start_, attribute_end_);
  if (!options.validate || !name.starts_with(kDeclaration)) return attributes_.Push(name, value);
  // "xmlns:a" leaves "a" and "xmlns" leaves an empty name, which is what ResolveName looks for
  // when an element has no prefix.
  name.remove_prefix(kDeclaration.size());
  if (name.starts_with(':')) name.remove_prefix(1);
  // The element itself is pushed later, in OnStartElement, hence the 1 added: declarations in the
  // root tag get depth 1, which is the count EndNamespaces compares with at the root's end.
  if (int error = namespaces_.Push(name, value, elements_.Count() + 1)) return error;
  if (int stop = Events().FireStartPrefixMapping(name, value)) return stop;
  if (options.build_dom) dom_.AppendPrefixRecord(name, value, namespaces_.Count());
  return 0;
}

int XmlReader::EndStartTag() {
  // The position is behind the ">", so two back is the character before it.
  const bool is_empty = input_.At(input_.position - 2) == '/';
  if (int error = OnStartElement(is_empty)) return error;
  if (is_empty)
    if (int error = OnEndElement(input_.Range(start_ + 1, name_end_), true)) return error;
  EndMarkup(State::kAfterTag);
  return 0;
}

int XmlReader::OnStartElement(bool is_empty) {
  std::string_view name = input_.Range(start_ + 1, name_end_);
  if (options.validate) {
    // Pushed before AppendElement, which uses the count as the depth; a top-level element has
    // depth 1.
    if (int error = elements_.Push(name)) return error;
  } else if (EqualsIgnoreCase(name, kScript)) {
    in_script_ = true;
  }
  ResolvedName element;
  // By now all attributes are read, so a prefix declared in this very tag is found.
  if (int error = ResolveName(name, false, &element)) return error;
  if (int stop = Events().FireStartElement(element.name, is_empty)) return stop;
  if (options.build_dom)
    if (int error = AppendElement(element, is_empty)) return error;
  // Cleared after the event, during which the handler may read them through Attributes.
  attributes_.Clear();
  return 0;
}

int XmlReader::AppendElement(const ResolvedName& element, bool is_empty) {
  dom_.AppendElementRecord({.local_name = element.name.local,
                            .depth = elements_.Count(),
                            .namespace_index = element.namespace_index,
                            .namespace_count = namespaces_.Count(),
                            .is_empty = is_empty,
                            .attribute_count = attributes_.Count(),
                            .input_start = static_cast<uint32_t>(start_),
                            .input_content = static_cast<uint32_t>(input_.position)});
  // The attribute records directly follow the element's record, which already holds their number.
  for (int i = 0; i < attributes_.Count(); ++i) {
    ResolvedName attribute;
    if (int error = ResolveName(attributes_[i].name, true, &attribute)) return error;
    dom_.AppendAttributeRecord(attribute.name.local, attributes_[i].value, attribute.namespace_index);
  }
  content_start_ = options.preserve_whitespace && !is_empty ? input_.position : 0;
  return 0;
}

int XmlReader::EndTagName() {
  // The check is for the first character alone. When the name continues in a later piece, the
  // position has moved on and the check is skipped.
  bool is_first = input_.position == token_start_;
  if (is_first && !input_.characters.Is(input_.At(token_start_), Characters::kNameStart)) {
    state_ = State::kText;
    return 0;
  }
  if (!input_.SkipWhile(Characters::kNameCharacter)) return 0;
  token_end_ = input_.position;
  state_ = State::kAfterEndTagName;
  return 0;
}

int XmlReader::AfterEndTagName() {
  if (!input_.SkipWhile(Characters::kBlank)) return 0;
  char c = input_.Take();
  // The element ends as soon as its name is complete. For "</a b>" the event has been fired before
  // InEndTag refuses the rest or skips it.
  if (int error = OnEndElement(input_.Range(token_start_, token_end_), false)) return error;
  EndMarkup(c == '>' ? State::kAfterTag : State::kInEndTag);
  return 0;
}

int XmlReader::InEndTag() {
  if (options.validate) return SetErrorCode(FormatError::kInvalidXml);
  if (!input_.Skip([](char c) { return c != '>'; })) return 0;
  ++input_.position;
  EndMarkup(State::kText);
  return 0;
}

int XmlReader::OnEndElement(std::string_view name, bool is_empty) {
  if (EqualsIgnoreCase(name, kScript)) in_script_ = false;
  ResolvedName element;
  if (int error = ResolveName(name, false, &element)) return error;
  // The dom's element is finished before the event, so a handler finds it complete with its text.
  if (options.build_dom && elements_.Count() > 0) CloseElement();
  if (int stop = Events().FireEndElement(element.name, is_empty)) return stop;
  if (!options.validate) return 0;
  if (elements_.Count() == 0 || elements_.Top().name != name)
    return Fail(FormatError::kUnbalancedTag, std::string("Unbalanced element tag: ").append(name));
  // Namespaces end after the name was resolved with them, and before Pop, since their depth is
  // compared with the count that still includes this element.
  if (int stop = EndNamespaces()) return stop;
  elements_.Pop();
  return 0;
}

void XmlReader::CloseElement() {
  std::string& text = elements_.Top().value;
  // Brings back text made of blanks alone, as in "<a>  </a>", when preserve_whitespace set
  // content_start_. Once a child element has come, content_start_ is 0 and nothing is added.
  if (text.empty() && content_start_ != 0) {
    std::string_view content = input_.Range(content_start_, start_);
    if (input_.characters.IsBlank(content)) text = content;
  }
  content_start_ = 0;
  const int depth = elements_.Count();
  if (!text.empty()) dom_.AppendTextRecord(depth, text);
  dom_.CloseElementRecord(depth, static_cast<uint32_t>(input_.position), static_cast<uint32_t>(start_));
}

int XmlReader::EndNamespaces() {
  // Declarations of one element lie together on top, so the loop stops at the first one from
  // further out.
  while (namespaces_.Count() > 0 && namespaces_.Top().depth == elements_.Count()) {
    if (int stop = Events().FireEndPrefixMapping(namespaces_.Top().name)) return stop;
    if (options.build_dom) dom_.ClosePrefixRecord(namespaces_.Count());
    namespaces_.Pop();
  }
  return 0;
}

// Without a prefix an element has the default namespace, an attribute none.
int XmlReader::ResolveName(std::string_view name, bool is_attribute, ResolvedName* resolved) {
  *resolved = {.name = {.namespace_name = {}, .local = name, .qualified = name}, .namespace_index = 0};
  const size_t colon = name.find(':');
  const bool has_prefix = colon != name.npos;
  if (!options.validate || (is_attribute && !has_prefix)) return 0;
  const std::string_view prefix = name.substr(0, has_prefix ? colon : 0);
  if (has_prefix) resolved->name.local = name.substr(colon + 1);
  // Searches from the newest, so an inner declaration of a prefix hides an outer one. The index
  // counts from 1, as 0 stands for none.
  for (int index = namespaces_.Count(); index > 0; --index) {
    if (namespaces_[index - 1].name != prefix) continue;
    resolved->name.namespace_name = namespaces_[index - 1].value;
    resolved->namespace_index = index;
    return 0;
  }
  // No default namespace is no error, and "xml:lang" needs no declaration.
  if (!has_prefix || (is_attribute && prefix == "xml")) return 0;

  const int code = is_attribute ? FormatError::kUnknownAttributePrefix : FormatError::kUnknownElementPrefix;
  std::string text = is_attribute ? "Unknown attribute prefix" : "Unknown element prefix";
  text.append(" (can't find namespace): ").append(prefix);
  if (!(is_attribute ? options.ignore_bad_attribute_prefixes : options.ignore_bad_element_prefixes))
    return Fail(code, std::move(text));
  // For an unknown "a:b" the local name is "b", or "a:b" with this option. The handler hears of it
  // through FireError and reading goes on; for an element this happens at its start and again at
  // its end.
  if (options.include_unknown_prefixes) resolved->name.local = name;
  Events().FireError(code, text);
  return 0;
}

}  // namespace tarn::formats
