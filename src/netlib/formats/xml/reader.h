// Reads XML, in pieces of any size, into events, and into an XmlDom when build_dom is on.
//
//   XmlReader reader;
//   reader.handler = &listener;
//   while (ReadPiece(&piece))
//     if (int error = reader.Input(piece)) return error;     // ErrorText() says more; only Reset goes on
//   if (int error = reader.Finish(true)) return error;
//
// With `validate` tags must match, prefixes are resolved and malformed markup is an error. Without it the reader is
// lenient, as for HTML: names are taken as written, and a SCRIPT element holds nothing but text. No entity is expanded
// but the five of XML and characters given by number, and nothing is ever fetched. One thread at a time.
//
// Input in a Unicode form reaches the events as ASCII, with other characters as "&#233;". With build_dom those up to
// U+FFFF become characters again in text and attributes.
#pragma once

#include <string>
#include <string_view>

#include "netlib/formats/xml/dom.h"
#include "netlib/formats/xml/event_handler.h"
#include "netlib/formats/xml/input.h"
#include "netlib/formats/xml/name_pair_stack.h"

namespace tarn::formats {

class XmlReader {
 public:
  // Reset leaves them alone.
  struct Options {
    bool validate = true;
    bool build_dom = false;  // only together with `validate`
    bool keep_original_text = true;
    bool preserve_whitespace = false;  // else text loses the blanks beside markup
    bool ignore_bad_element_prefixes = true;
    bool ignore_bad_attribute_prefixes = true;
    bool include_unknown_prefixes = false;  // in local names
    bool allow_more_than_one_root = true;   // these two count with build_dom
    bool allow_text_outside_root = true;
    bool html_comments = false;  // may contain "--"
    bool validate_less_than_sign = true;
    bool allow_reserved_characters = false;  // "<" and "&" in text, anything in attribute names
    bool disable_eval_entity_event = false;
    bool error_on_empty_attribute = false;  // only kept
    int code_page = 0;                      // of characters given by number
    bool shift_jis = false;                 // text has characters of two bytes
  };
  Options options;
  XmlEventHandler* handler = nullptr;

  void Reset();
  [[nodiscard]] int Input(std::string_view bytes);
  [[nodiscard]] int InputText(const char* text);  // kNotSupported while the encoding is a UTF-16
  // The document is over. `require_markup`: with build_dom, one without any element is an error.
  [[nodiscard]] int Finish(bool require_markup);

  const char* ErrorText() const { return error_text_.c_str(); }
  int SetErrorCode(int code);  // with the code's own text
  int Fail(int code, std::string text);

  // "UTF-8", "UTF-16LE", "UTF-16BE", "UTF-32LE", "UTF-32BE"; for another name bytes are taken as they are, which is
  // called "ASCII". "UTF-16" and "UTF-32" keep a byte order that is already known.
  void SetInputEncoding(std::string_view name) { input_.SetEncoding(name); }
  const char* GetInputEncoding() const { return input_.Encoding(); }
  XmlCharacters& Characters() { return input_.characters; }

  // During FireStartElement: the tag's attributes, without namespace declarations.
  const NamePairStack& Attributes() const { return attributes_; }

  XmlDom& Dom() { return dom_; }
  // Selects an element of the dom: "/root/item[2]/name", "/root/[last()]", "item[@id='7']", "..".
  [[nodiscard]] int EvaluateXPath(std::string_view path);
  const std::string& SelectedPath() const { return selected_path_; }
  // A part of the document as it was read, by its positions; empty when it is no longer kept.
  std::string_view OriginalText(size_t from, size_t to) const;

 private:
  enum class State {
    kText,
    kSecondByte,
    kReference,
    kAfterTag,
    kMarkup,
    kTagName,
    kInTag,
    kAttributeName,
    kAfterAttributeName,
    kBeforeValue,
    kQuotedValue,
    kUnquotedValue,
    kEndTagName,
    kAfterEndTagName,
    kInEndTag,
    kDeclarationStart,
    kCommentStart,
    kComment,
    kDeclaration,
    kSectionKeyword,
    kSection,
    kInstruction,
  };
  struct ResolvedName {
    XmlName name;
    int namespace_index;  // from 1; 0 for none
  };

  int Parse();

  int Text();
  int SecondByte();
  int Reference();
  int AfterTag();
  int Deliver(std::string_view text);
  int DeliverOutsideToo(std::string_view text);
  int DeliverLine();
  int DeliverBeforeMarkup(size_t end);
  int BeginReference(State back);
  int ResolveEntity(size_t name_end, std::string* value);
  bool DecodeEntity(std::string_view name, std::string* value) const;

  int Markup();
  int TagName();
  int InTag();
  int AttributeName();
  int FailAttributeName(char c);
  int AfterAttributeName();
  int BeforeValue();
  int QuotedValue();
  int UnquotedValue();
  int EndTagName();
  int AfterEndTagName();
  int InEndTag();
  std::string_view ValueText(size_t end);
  int StoreAttribute(std::string_view value);
  int EndStartTag();
  int OnStartElement(bool is_empty);
  int OnEndElement(std::string_view name, bool is_empty);
  int AppendElement(const ResolvedName& element, bool is_empty);
  void CloseElement();
  int EndNamespaces();

  int DeclarationStart();
  int CommentStart();
  int Comment();
  int Declaration();
  std::string_view PartEnd(char c, std::string_view text);
  int SectionKeyword();
  int Section();
  int Instruction();
  int FindEnd(char repeated, bool* found);
  void ReadEncoding(std::string_view instruction);
  void EndMarkup(State next);

  int ResolveName(std::string_view name, bool is_attribute, ResolvedName* resolved);

  XmlEventHandler& Events() { return handler ? *handler : nobody_; }
  bool IsStrict() const { return options.validate && !options.allow_reserved_characters; }

  XmlEventHandler nobody_;
  XmlInput input_;
  State state_ = State::kText;
  // Positions in the input. All is kept from start_ on.
  size_t start_ = 0;        // of the text or the markup being read
  size_t blank_end_ = 0;    // from start_ to here are only blanks
  size_t token_start_ = 0;  // of a value, an end tag's name or other markup's text
  size_t token_end_ = 0;
  size_t name_end_ = 0;  // of a start tag's name, which follows its "<"
  size_t attribute_start_ = 0;
  size_t attribute_end_ = 0;
  size_t reference_start_ = 0;
  size_t content_start_ = 0;  // behind a start tag, until the next tag; 0 else
  State after_reference_ = State::kText;
  char closing_ = 0;           // what ends a quoted value
  size_t part_start_ = 0;      // of a part of a declaration that is passed over
  std::string_view part_end_;  // what it ends with; empty outside
  bool in_dtd_ = false;
  int repeated_ = 0;  // of the characters before the ">" that ends a comment or section
  bool in_script_ = false;
  bool saw_markup_ = false;
  bool value_has_references_ = false;
  std::string value_;  // with them resolved

  NamePairStack attributes_;
  NamePairStack elements_;    // the open ones, with their text
  NamePairStack namespaces_;  // in scope
  XmlDom dom_;
  std::string selected_path_;
  std::string error_text_;
};

}  // namespace tarn::formats
