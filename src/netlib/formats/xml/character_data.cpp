// XmlReader: character data and entity references.
#include <charconv>

#include "netlib/formats/errors.h"
#include "netlib/formats/xml/reader.h"
#include "platform/text/text.h"

namespace tarn::formats {

using Characters = XmlCharacters;

// Text outside the root may be an error, references there never are.
int XmlReader::DeliverOutsideToo(std::string_view text) {
  if (text.empty()) return 0;
  if (int stop = Events().FireCharacters(text)) return stop;
  // Without an open element there is nothing to hold the text, so the event is all that is left of
  // it.
  if (options.build_dom && elements_.Count() > 0) elements_.Top().value += text;
  return 0;
}

// The event comes before the check, so the handler has seen refused text by the time the error is
// returned. Blanks outside the root are accepted.
int XmlReader::Deliver(std::string_view text) {
  if (int stop = DeliverOutsideToo(text)) return stop;
  bool is_refused = options.build_dom && !options.allow_text_outside_root && elements_.Count() == 0 &&
                    !input_.characters.IsBlank(text);
  return is_refused ? SetErrorCode(FormatError::kTextOutsideRoot) : 0;
}

// Delivers a line, up to the blanks at its end, which begin the next one if one comes.
int XmlReader::DeliverLine() {
  // The position is behind the line break here. For "ab \n" the end moves back to behind "ab",
  // which is delivered; " \n" stays pending from start_. It then either leads the next line or,
  // before markup, can be told apart as ignorable.
  size_t end = input_.position;
  // Blanks up to blank_end_ were looked at by an earlier call. Stopping there keeps a long run of
  // blank lines from being scanned again for each of them.
  while (end > std::max(start_, blank_end_) && input_.characters.Is(input_.At(end - 1), Characters::kBlank))
    --end;
  bool is_blank = end <= std::max(start_, blank_end_);
  blank_end_ = input_.position;
  if (is_blank) return 0;
  std::string_view line = input_.Range(start_, end);
  start_ = end;
  return Deliver(line);
}

// `end` is the offset of the "<". Blanks before it go out as a separate event, unless
// preserve_whitespace makes them part of the text.
int XmlReader::DeliverBeforeMarkup(size_t end) {
  std::string_view text = input_.Range(start_, end);
  size_t length = text.size();
  if (!options.preserve_whitespace)
    while (length > 0 && input_.characters.Is(text[length - 1], Characters::kBlank)) --length;
  start_ = end;
  if (int error = Deliver(text.substr(0, length))) return error;
  bool has_blanks = length < text.size();
  return has_blanks ? Events().FireIgnorableWhitespace(text.substr(length)) : 0;
}

int XmlReader::Text() {
  // Lead bytes stop the scan just for Shift_JIS; in other encodings the same bytes are ordinary
  // text.
  unsigned stops = Characters::kEndsText | (options.shift_jis ? Characters::kLeadByte : 0);
  while (input_.SkipUntil(stops)) {
    switch (input_.Take()) {
      case '\n':
        if (int error = DeliverLine()) return error;
        break;
      case '&':
        return BeginReference(State::kText);
      case '<':
        // Take has moved past the "<", so the text ends one before the position.
        saw_markup_ = true;
        state_ = State::kMarkup;
        return DeliverBeforeMarkup(input_.position - 1);
      default:  // the second byte may look like markup
        state_ = State::kSecondByte;
        return 0;
    }
  }
  return 0;
}

// Being a state of its own, this also works when a piece of input ends between the two bytes of a
// character.
int XmlReader::SecondByte() {
  ++input_.position;
  state_ = State::kText;
  return 0;
}

int XmlReader::AfterTag() {
  if (!input_.SkipWhile(Characters::kBlank)) return 0;
  state_ = State::kText;
  // In "<a>\n <b>" the blanks are ignorable in either mode. Before other text, preserve_whitespace
  // leaves them pending from start_, and Text delivers them with what follows.
  bool is_ignorable = input_.At(input_.position) == '<' || !options.preserve_whitespace;
  if (!is_ignorable || input_.position == start_) return 0;
  std::string_view blanks = input_.Range(start_, input_.position);
  start_ = input_.position;
  return Events().FireIgnorableWhitespace(blanks);
}

int XmlReader::BeginReference(State back) {
  reference_start_ = input_.position;
  after_reference_ = back;
  state_ = State::kReference;
  // value_ is cleared at the first reference in a value; later ones add to what has been
  // collected.
  if (back == State::kText || value_has_references_) return 0;
  value_has_references_ = true;
  value_.clear();
  return 0;
}

int XmlReader::Reference() {
  // A name cut off by the end of the input waits here, in the same state, for the rest.
  if (!input_.SkipWhile(Characters::kNameCharacter | Characters::kNumberSign)) return 0;
  const size_t name_end = input_.position, mark = reference_start_ - 1;
  const bool in_text = after_reference_ == State::kText;
  // The text before the "&" goes first, so that events keep the order of the document.
  if (in_text)
    if (int error = Deliver(input_.Range(start_, mark))) return error;
  std::string value;
  if (int error = ResolveEntity(name_end, &value)) return error;
  state_ = after_reference_;
  // A missing ";" is tolerated: whatever ended the name is then read as ordinary content.
  if (input_.At(name_end) == ';') ++input_.position;
  if (!in_text) {
    // For "a&lt;b" with a tree being built this adds "a" and "<", and the next stretch starts at
    // "b".
    value_.append(input_.Range(token_start_, mark)).append(value);
    token_start_ = input_.position;
    return 0;
  }
  start_ = input_.position;
  return DeliverOutsideToo(value);
}

// Without a tree, or for an unknown name, the value is the reference as it was written, from "&"
// to the ";" if there is one. A bare "&" is an error in strict mode alone.
int XmlReader::ResolveEntity(size_t name_end, std::string* value) {
  std::string_view name = input_.Range(reference_start_, name_end);
  if (!options.build_dom || !DecodeEntity(name, value)) {
    if (name.empty() && IsStrict()) return Fail(FormatError::kInvalidXml, "Unescaped character & in the XML");
    *value = input_.Range(reference_start_ - 1, name_end + (input_.At(name_end) == ';' ? 1 : 0));
  }
  return options.disable_eval_entity_event ? 0 : Events().FireEvalEntity(name, value);
}

// Characters above U+FFFF stay references, and so does a number that is none.
bool XmlReader::DecodeEntity(std::string_view name, std::string* value) const {
  struct {
    std::string_view name;
    char character;
  } constexpr kEntities[] = {{"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"apos", '\''}, {"quot", '"'}};
  for (auto& entity : kEntities)
    if (name == entity.name) return *value = entity.character, true;
  if (!name.starts_with('#')) return false;
  name.remove_prefix(1);
  int base = 10;
  if (name.starts_with('x')) {
    name.remove_prefix(1);
    base = 16;
  }
  // Sixteen bits make from_chars report 65536 and above as out of range, so such a reference stays
  // as it is. "#65" and "#x41" both give "A", in the bytes of the code page.
  uint16_t number = 0;
  auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), number, base);
  if (error != std::errc() || number == 0) return false;
  const char16_t unit = number;
  char bytes[16];
  int length = platform::WideCharToMultiByte(options.code_page, &unit, 1, bytes, sizeof bytes,
                                             platform::ConvertOption::kReplaceInvalid);
  value->assign(bytes, length);
  return length > 0;
}

}  // namespace tarn::formats
