/*
 * Turns documents into one string of events through a Recorder and compares it, the result code
 * and the error text with a table. Documents are fed in pieces of different sizes, since where the
 * input is cut must not change what is reported. A Recorder gathers events as it reads, so each
 * run starts with a new one and sets options or encoding before reading. Further tests cover the
 * limits on nesting and attributes, Shift-JIS, and input in Unicode.
 */
#include <doctest/doctest.h>

#include "netlib/formats/errors.h"
#include "netlib/formats/xml/recorder.h"

using namespace tarn::formats;

namespace {

using Options = XmlReader::Options;

constexpr Options kDefault = {};
// With a tree, references are resolved before they are reported: &#65; arrives as A, not as
// written. An unknown name and &#0; stay as they are.
constexpr Options kTree = {.build_dom = true};
// Unescaped < and & pass as text, end tags needn't match, and -- may stand inside a comment.
constexpr Options kLenient = {.validate = false, .html_comments = true};
constexpr Options kPreserving = {.build_dom = true, .preserve_whitespace = true};

struct Case {
  Options options;
  const char* text;
  // Entries end with |. Text follows = and blanks follow _, and an empty element gives both a
  // start with / and an end. Text is split at line breaks and references, so b, a break and c
  // arrive as two entries. When reading fails, these are the entries told before it stopped.
  const char* events;
  // A 0 here beside error 202 in the events means that an unknown prefix was reported and reading
  // went on. The same document fails with 202 once ignore_bad_element_prefixes is off.
  int result = 0;
  const char* error = "";
};

// Inside a DOCTYPE, quotes, comments and instructions hide the ]> they hold, so only one outside
// them ends it. With allow_text_outside_root off, a line break after the root still passes, even
// when whitespace is preserved, while b gives 212.
const Case kCases[] = {
    {kDefault, "<?xml version=\"1.0\"?>\n<!DOCTYPE a [<!ENTITY x '>'>]>\n<a> b\n  c </a>\n",
     "pi xml version=\"1.0\"|_\n|meta DOCTYPE a [<!ENTITY x '>'>]|_\n|<a|_ |=b|=\n  c|_ |</a|_\n|"},
    {kDefault, "<!DOCTYPE a [<!ENTITY x \"]><evil>1</evil>\">]><a/>",
     "meta DOCTYPE a [<!ENTITY x \"]><evil>1</evil>\">]|<a/|</a|"},
    {kDefault, "<!DOCTYPE a [<!--> don't ]> --><?p isn't ]> ?><!ELEMENT a ANY> ] ><a/>",
     "meta DOCTYPE a [<!--> don't ]> --><?p isn't ]> ?><!ELEMENT a ANY> ] |<a/|</a|"},
    {kDefault, "<a>x &amp; &#65;&own;&no;y</a>", "<a|=x |=&amp;|= |=&#65;|=<mine>|=&no;|=y|</a|"},
    {kTree, "<a>x &amp; &#65;&#x42;&#x1F600;&no;&#0;</a>", "<a|=x |=&|= |=A|=B|=&#x1F600;|=&no;|=&#0;|</a|"},
    {kTree, "<a v=\"p&amp;q<\" w=r&amp;s x = '' y z=1/>", "<a v='p&q<' w='r&s' x='' y='' z='1'/|</a|"},
    {kDefault, "<a b=1 c d='x'></a ><a b/><a b />", "<a b='1' c='' d='x'|</a|<a b=''/|</a|<a b=''/|</a|"},
    {kDefault, "<a><!-- b - c --><![CDATA[ <x> ]]]]> d<?p?></a>",
     "<a|comment  b - c |CDATA  <x> ]]|= d|pi p|</a|"},
    {kDefault, "<p:a xmlns:p='u&amp;1' xmlns='v' b='x'><b/></p:a>",
     "xmlns:p=u&amp;1|xmlns:=v|<p:a{u&amp;1} a b='x'|<b{v}/|</b{v}|</p:a{u&amp;1} a|end xmlns:|end xmlns:p|"},
    {kDefault, "<x:a/>", "error 202|<x:a a/|error 202|</x:a a|"},
    {kTree, "<a xml:lang='en' y:b=''/>", "<a xml:lang='en' y:b=''/|error 203|</a|"},
    {kPreserving, "<a> x <b/> </a>", "<a|= x |<b/|</b|_ |</a|"},
    {kLenient, "<SCRIPT>if (a<b) x();</script><!-- a -- b --><P>a < b & c</Q x>d",
     "<SCRIPT|=if (a|=<b) x();|</script|comment  a -- b |<P|=a|_ |=< b |=&|= c|</Q|=d|"},
    {kLenient, "a\nb", "=a|=\nb|"},
    {kLenient, "<?php a><a b= >", "pi php a|<a b=' '|"},

    {kDefault, "<r>a < b</r>", "<r|=a|_ |", 204, "Unescaped character < in the XML"},
    {kDefault, "<r>a & b</r>", "<r|=a |", 204, "Unescaped character & in the XML"},
    {kDefault, "<a><b></a>", "<a|<b|</a|", 201, "Unbalanced element tag: a"},
    {kDefault, "<a><!-- b -- c --></a>", "<a|", 204, "Invalid XML markup."},
    {kDefault, "<a b= >", "", 204, "Invalid XML markup."},
    {kDefault, "<a></a x>", "<a|</a|", 204, "Invalid XML markup."},
    {kDefault, "<a b\"='x'>", "", 204, "Invalid character \" used as the Attribute Name"},
    {kDefault, "<a>", "<a|", 206, "Document contains unbalanced elements."},
    {kDefault, " \n", "_ \n|", 205, "no XML markup was found in input text."},
    {kDefault, "<a/><b", "<a/|</a|", 205, "Invalid end state for parser."},
    {{.ignore_bad_element_prefixes = false},
     "<x:a/>",
     "",
     202,
     "Unknown element prefix (can't find namespace): x"},
    {{.build_dom = true, .ignore_bad_attribute_prefixes = false},
     "<a x:b=''/>",
     "<a x:b=''/|",
     203,
     "Unknown attribute prefix (can't find namespace): x"},
    {{.build_dom = true, .allow_more_than_one_root = false},
     "<a/><a/>",
     "<a/|</a|<a/|</a|",
     211,
     "Invalid XML: the document has more than one root element."},
    {{.build_dom = true, .allow_text_outside_root = false},
     "<a/>\nb",
     "<a/|</a|_\n|=b|",
     212,
     "Invalid XML: the document contains text outside the root element."},
    {{.build_dom = true, .preserve_whitespace = true, .allow_text_outside_root = false},
     "<a/>\n",
     "<a/|</a|=\n|"},
};

std::string Nested(int levels) {
  std::string text;
  for (int i = 0; i < levels; ++i) text += "<a>";
  for (int i = 0; i < levels; ++i) text += "</a>";
  return text;
}

std::string WithAttributes(const char* name, int count) {
  std::string text = "<a";
  // The number keeps the names apart: with xmlns:p, a count of 2 declares the prefixes p0 and p1.
  for (int i = 0; i < count; ++i) text.append(" ").append(name).append(std::to_string(i)).append("='u'");
  return text + "/>";
}

}  // namespace

TEST_CASE("documents become events, in pieces of any size") {
  for (const Case& c : kCases) {
    for (size_t piece : {0, 1, 3}) {
      CAPTURE(c.text);
      CAPTURE(piece);
      Recorder recorder;
      recorder.reader.options = c.options;
      // Cases without a tree run with the original text kept for one piece size and not for the
      // others; the events must be the same.
      if (!c.options.build_dom) recorder.reader.options.keep_original_text = piece == 0;
      CHECK(recorder.Read(c.text, piece) == c.result);
      CHECK(recorder.events == c.events);
      CHECK(std::string(recorder.reader.ErrorText()) == c.error);
    }
  }
}

TEST_CASE("256 open elements, attributes and namespaces, no more") {
  for (int count : {256, 257}) {
    for (const std::string& text :
         {Nested(count), WithAttributes("b", count), WithAttributes("xmlns:p", count)}) {
      Recorder recorder;
      recorder.reader.options.build_dom = true;
      // The last allowed count passes and one more gives 200, for depth, attributes and namespaces
      // alike.
      CHECK(recorder.Read(text) == (count == 256 ? 0 : 200));
    }
  }
}

TEST_CASE("the second byte of a Shift-JIS character is never markup") {
  for (size_t piece : {0, 1}) {
    Recorder recorder;
    // \x83 is a lead byte, so the & and < after it belong to its character; taken as markup, they
    // would change the events. In pieces of 1 the two bytes come apart, so the reader has to
    // remember the first.
    recorder.reader.options.shift_jis = true;
    CHECK(recorder.Read("<a>\x83&\x83<</a>", piece) == 0);
    CHECK(recorder.events == "<a|=\x83&\x83<|</a|");
  }
}

TEST_CASE("Unicode input becomes ASCII with references") {
  using namespace std::string_literals;
  // Characters outside ASCII become decimal references. D8 3D DE 00 is a surrogate pair, 0x10000 +
  // 0x3D * 1024 + 0x200 = 128512, while D8 3D without a partner becomes its own value, 55357. A
  // byte that is no UTF-8 passes unchanged, as does latin1. The mark FF FE wins over the UTF-16BE
  // that was set.
  struct {
    const char* encoding;
    std::string bytes;
    const char* events;
  } cases[] = {
      {"utf-8", "<a>\xC3\xA9\xF0\x9F\x98\x80</a>", "<a|=&#233;|=&#128512;|</a|"},
      {"utf-8", "<a>\xE9</a>", "<a|=\xE9|</a|"},  // no UTF-8
      {"UTF-16BE", "\0<\0a\0>\xD8\x3D\xDE\0\xD8\x3D\0<\0/\0a\0>"s, "<a|=&#128512;|=&#55357;|</a|"},
      {"UTF-16BE", "\xFF\xFE<\0a\0/\0>\0"s, "<a/|</a|"},
      {"UTF-32LE", "<\0\0\0a\0\0\0/\0\0\0>\0\0\0"s, "<a/|</a|"},
      {"latin1", "<a>\xE9</a>", "<a|=\xE9|</a|"},
  };
  for (auto& c : cases) {
    for (size_t piece : {0, 1}) {
      CAPTURE(c.encoding);
      Recorder recorder;
      recorder.reader.SetInputEncoding(c.encoding);
      CHECK(recorder.Read(c.bytes, piece) == 0);
      CHECK(recorder.events == c.events);
    }
  }
}
