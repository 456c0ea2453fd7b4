// JSON beside json-c, XML beside expat: documents of 50 MB.
#include <expat.h>
#include <json-c/json.h>

#include <cstdlib>
#include <string>

#include "netlib/formats/json/component.h"
#include "netlib/formats/xml/reader.h"
#include "timing.h"

using namespace tarn::formats;

namespace {

// Builds one large text per format in memory, then times two parsers on that same text and prints
// the times side by side. For JSON both build a tree and free it; for XML both get the same pieces
// and report to handlers that count. A failed parse aborts the program, so a time is printed only
// for parses that succeeded.
constexpr size_t kLength = 50'000'000;
constexpr int kRounds = 3;

// Whole records are added until kLength is reached, so the text ends up slightly longer. The
// counter is passed twice, for the two %d in each format. A formatted record must stay below 1000
// characters, because snprintf returns the full length even when it cuts the text.
std::string Repeat(const char* start, const char* format, const char* end) {
  std::string text = start;
  char record[1000];
  for (int i = 0; text.size() < kLength; ++i)
    text.append(record, std::snprintf(record, sizeof record, format, i, i));
  return text + end;
}

void Require(bool condition) {
  if (!condition) std::abort();
}

void Json() {
  // Each record ends in a comma, so the empty object in the closing text is needed to keep the
  // array valid.
  const std::string text =
      Repeat("[",
             "{\"id\": %d, \"name\": \"Item number %d\", \"price\": 12.50, \"tags\": [\"red\", \"small\"],\n"
             "  \"size\": {\"width\": 10, \"height\": null}, \"sold\": false},\n",
             "{}]");
  double ours = NanosecondsPer(
      1,
      [&] {
        // Made inside the timed function so that its destruction is measured too, like
        // json_object_put below.
        JsonComponent json;
        json.options = {.build_dom = true, .string_options = 3};
        Require(json.Input(text.c_str()) == 0);
      },
      kRounds);
  double theirs = NanosecondsPer(
      1,
      [&] {
        json_object* root = json_tokener_parse(text.c_str());
        Require(root != nullptr);
        json_object_put(root);
      },
      kRounds);
  PrintBeside("JSON into a tree, and freed", ours, theirs);
}

class Counter : public XmlEventHandler {
 public:
  size_t elements = 0;
  size_t characters = 0;

 private:
  int FireStartElement(const XmlName&, bool) override { return ++elements, 0; }
  int FireCharacters(std::string_view text) override { return characters += text.size(), 0; }
};

void XMLCALL Start(void* counter, const XML_Char*, const XML_Char**) {
  ++static_cast<Counter*>(counter)->elements;
}
void XMLCALL End(void*, const XML_Char*) {}
void XMLCALL Text(void* counter, const XML_Char*, int length) {
  static_cast<Counter*>(counter)->characters += length;
}

void Xml() {
  const std::string text =
      Repeat("<items>\n",
             "  <item id=\"%d\" kind='new'>\n    <name>Item number %d</name>\n"
             "    <price currency=\"EUR\">12.50</price>\n    <sold/>\n"
             "    <text>Some words &amp; more\n    on a second line.</text>\n  </item>\n",
             "</items>");
  constexpr size_t kPiece = 65536;
  size_t elements = 0;
  double ours = NanosecondsPer(
      1,
      [&] {
        Counter counter;
        XmlReader reader;
        reader.options.keep_original_text = false;
        reader.handler = &counter;
        // substr shortens the last piece by itself: slightly over 50,000,000 bytes make 763
        // pieces.
        for (size_t at = 0; at < text.size(); at += kPiece)
          Require(reader.Input(std::string_view(text).substr(at, kPiece)) == 0);
        Require(reader.Finish(true) == 0);
        // Kept outside so that expat's count can be checked against it, which is why this
        // measurement comes first.
        elements = counter.elements;
      },
      kRounds);
  double theirs = NanosecondsPer(
      1,
      [&] {
        Counter counter;
        XML_Parser parser = XML_ParserCreateNS(nullptr, ':');
        XML_SetUserData(parser, &counter);
        XML_SetElementHandler(parser, Start, End);
        XML_SetCharacterDataHandler(parser, Text);
        for (size_t at = 0; at < text.size(); at += kPiece) {
          size_t length = std::min(kPiece, text.size() - at);
          // The last argument is true only for the piece that reaches the end; expat then also
          // checks that the document is complete.
          Require(XML_Parse(parser, text.data() + at, static_cast<int>(length), at + length == text.size()) ==
                  XML_STATUS_OK);
        }
        XML_ParserFree(parser);
        Require(counter.elements == elements);
      },
      kRounds);
  PrintBeside("XML into events", ours, theirs);
}

}  // namespace

int main() {
  Json();
  Xml();
}
