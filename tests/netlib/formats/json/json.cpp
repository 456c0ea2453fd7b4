/*
 * The tests feed text to JsonComponent, whole or in pieces, and compare the events it fires and
 * the tree it builds. Recorder turns the events into one string and Show does the same for the
 * tree, so that two runs can be compared as text. The central rule is that the way the input is
 * divided must change neither of them. Other tests select nodes by path, in a finished document or
 * one still being read.
 */
#include <doctest/doctest.h>

#include <random>
#include <string>

#include "netlib/formats/errors.h"
#include "netlib/formats/json/component.h"

using namespace tarn::formats;

namespace {

// Writes down every event.
class Recorder : public JsonComponent {
 public:
  std::string events;
  // Set only by the end-of-document event. Input returns 0 for unfinished text too, so the result
  // alone does not tell whether a document is whole.
  bool is_complete = false;

 private:
  // The comma operator appends first and then yields 0, the result that every handler gives back
  // to the parser.
  int Note(const char* kind, std::string_view text) {
    return events.append(kind).append(text).append("|"), 0;
  }
  int FireCharacters(std::string_view text) override { return Note("=", text); }
  int FireEndElement(std::string_view name) override { return Note("<", name); }
  int FireIgnorableWhitespace(std::string_view text) override { return Note("_", text); }
  int FireStartElement(std::string_view name) override { return Note(">", name); }
  int FireStartDocument() override { return Note("start", ""); }
  int FireEndDocument() override { return is_complete = true, Note("end", ""); }
};

// Writes name, colon, type number and value, then the children in parentheses: an object with the
// member "a" of value 1 is json:0(a:31), where 3 is the type and 1 the value. Array elements have
// no name. The last child adds the closing parenthesis.
std::string Show(const JsonNode& node) {
  std::string text = node.name + ":" + std::to_string(static_cast<int>(node.type)) + node.value;
  if (node.ChildCount() > 0) text += "(";
  for (const JsonNode* child = node.FirstChild(); child; child = child->Next())
    text += Show(*child) + (child->Next() ? "," : ")");
  return text;
}

constexpr JsonComponent::Options kTree = {
    .build_dom = true, .keep_input = true, .string_options = 3, .value_from_input = true};

bool IsAccepted(const std::string& text) {
  Recorder json;
  json.options = kTree;
  return json.Input(text.c_str()) == 0 && json.is_complete;
}

}  // namespace

TEST_CASE("documents become trees") {
  // The parser takes more than strict JSON: trailing commas, comments, literals in any case,
  // parentheses around the document, and a stray byte in front. Values keep their spelling, as in
  // True. The pair d83d de00 joins to U+1F600, half a pair becomes U+FFFD, and an unknown escape
  // such as \x keeps its backslash.
  struct {
    const char* text;
    const char* tree;
  } cases[] = {
      {"{}", "json:0"},
      {" [ ] ", "json:1"},
      {"{\"a\":1,}", "json:0(a:31)"},
      {"[1,/* c */]", "json:1(:31)"},
      {"// c\n{\"a\":True, \"b\" : NULL}", "json:0(a:4True,b:5NULL)"},
      {"({\"a\":[{},\"x\"]})", "json:0(a:1(:0,:2x))"},
      {"{\"k\\u0041\":\"\\ud83d\\ude00\\n\\/\\x\"}", "json:0(kA:2\xF0\x9F\x98\x80\n/\\x)"},
      {"{\"a\\\"\":\"\\ud83d\"}", "json:0(a\":2\xEF\xBF\xBD)"},
      {"\xFF-1.5e3", ":3-1.5e3"},
      {"null", ":5null"},
      {"\"a\"", ":2a"},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    Recorder whole, bytewise;
    whole.options = bytewise.options = kTree;
    REQUIRE(whole.Input(c.text) == 0);
    CHECK(whole.is_complete);
    CHECK(Show(*whole.Root()) == c.tree);
    if (whole.Root()->name.empty()) continue;  // a lone number or literal comes in one piece
    // One byte per call cuts through every escape, literal and comment, so the parser has to keep
    // its state between calls.
    for (const char* at = c.text; *at; ++at) REQUIRE(bytewise.Input(std::string(1, *at).c_str()) == 0);
    CHECK(Show(*bytewise.Root()) == c.tree);
    CHECK(bytewise.events == whole.events);
  }
}

TEST_CASE("what is no JSON is refused") {
  const char* cases[] = {"{\"a\":falsey}", "{\"a\":tru}", "True",  "1 2",
                         "({\"a\":1}))",   "{\"a\":1})",  "/x",    "[1}",
                         "{\"a\" 1}",      "{a:1}",       "[1 2]", "]",
                         "[1x]",           "{,}",         "[,]",   "{\"a\":1 \"b\":2}",
                         "[1]]",           "{\"a\"}"};
  for (const char* text : cases) {
    CAPTURE(text);
    CHECK_FALSE(IsAccepted(text));
  }
  // These are cut off, not wrong: Input returns 0 because more may follow, but the document must
  // not count as complete.
  for (const char* text : {"", "[", "{\"a\":", "[\"a", "[1, /*"}) {
    CAPTURE(text);
    JsonComponent json;
    CHECK(json.Input(text) == 0);
    CHECK_FALSE(IsAccepted(text));
  }
  JsonComponent json;
  CHECK(json.Input("[1}") == FormatError::kInvalidJson);
  CHECK(std::string(json.LastErrorText()) == "Invalid JSON markup.");
}

TEST_CASE("events without a tree") {
  Recorder json;
  CHECK(json.Input("{\"a\" : [1, \"x\"],") == 0);
  CHECK(json.Input("\"b\":{}}") == 0);
  // Elements of an array start and end with an empty name. The comma already starts the next one,
  // which is why the space behind it comes after ">|". Strings keep their quotes here, and an
  // empty object fires only its start and end.
  CHECK(json.events == "start|>json|>a|_ |_ |>|=1|<|>|_ |=\"x\"|<|<a|>b|<b|<json|end|");
  CHECK(json.GetValueType() == 0);
  json.options.build_dom = true;
  json.Reset();
  // Without a tree the same call gave 0. With build_dom on and nothing selected after Reset, it
  // has to report an error.
  CHECK(json.GetValueType() == FormatError::kNothingSelected);
}

TEST_CASE("values of what is empty, or gone") {
  JsonComponent json;
  json.options = kTree;
  for (const char* text : {"\"\"", "[\"\"]"}) {
    json.Reset();
    REQUIRE(json.Input(text) == 0);
    REQUIRE(json.SetXPath(*text == '[' ? "$[0]" : "$") == 0);
    CHECK(json.GetValue() == "");
  }
  json.Reset();
  REQUIRE(json.Input("[1,") == 0);
  // The comma has started a second element, so it can be selected already. The bracket below then
  // takes it away, and the selection must not keep pointing at it: GetValue gives the enclosing
  // array instead.
  REQUIRE(json.SetXPath("$[1]") == 0);
  REQUIRE(json.Input("]") == 0);  // there is no second element
  CHECK(json.GetValue() == "[1,]");
}

TEST_CASE("documents cut short or changed at random") {
  constexpr std::string_view kDocument =
      "{\"a\\u0041\\\"\":[1,-2.5e3,true,NULL,\"x\\n\\ud83d\\ude00\\\\\"],/* c **/\"b\":{\"c\":{},} , // d\n "
      "\"e\" : [ ] }";
  // Joins the result code, the events and the tree, and stops at the first error. Both ways of
  // feeding must therefore fail with the same code after the same events.
  auto outcome = [](const std::string& text, size_t piece) {
    Recorder json;
    json.options = kTree;
    int result = 0;
    for (size_t at = 0; at < text.size() && result == 0; at += piece)
      result = json.Input(text.substr(at, piece).c_str());
    return std::to_string(result) + json.events + (json.Root() ? Show(*json.Root()) : "");
  };
  std::mt19937 random(1);
  // The first rounds take every prefix of the document, up to the whole. The later ones change one
  // to three bytes of the full text. The first byte is spared, since a lone number or literal
  // cannot be fed bytewise, and no byte becomes 0, which would end the C string.
  for (size_t round = 0; round < kDocument.size() + 5000; ++round) {
    std::string text(kDocument.substr(0, round));
    if (round > kDocument.size())
      for (int changes = 1 + random() % 3; changes > 0; --changes)
        text[1 + random() % (text.size() - 1)] = static_cast<char>(1 + random() % 255);
    if (outcome(text, text.size() + 1) != outcome(text, 1)) FAIL_CHECK(text);
  }
}

// A step that called itself once per level could exhaust the stack here. Show does just that, so
// it is not used, and destroying the component at the end of the test has to cope with the depth
// as well.
TEST_CASE("deep nesting costs no stack") {
  JsonComponent json;
  json.options = kTree;
  CHECK(json.Input(std::string(200000, '[').c_str()) == 0);
  CHECK(json.SetXPath("$") == 0);
}

TEST_CASE("nodes are found by path") {
  // Paths that begin with $ count from 0, those with slashes from 1, and SelectedPath answers in
  // the style last used. The order of the rows matters, as relative paths start from the node
  // selected before: "kid" needs the row above it, and "../../[2]" climbs from that kid past its
  // object to the array.
  struct {
    const char* path;
    const char* value;
    const char* shown;
  } cases[] = {
      {"$", "{\"kty\":\"RSA\",\"keys\":[{\"kid\":\"a\"},{\"kid\":\"b\"}],\"x y\":\"\"}", "$"},
      {"/JSON", "{\"kty\":\"RSA\",\"keys\":[{\"kid\":\"a\"},{\"kid\":\"b\"}],\"x y\":\"\"}", "/json"},
      {"$.kty", "RSA", "$['kty']"},
      {"/json/kty", "RSA", "/json/kty"},
      {"$['x y']", "", "$['x y']"},
      {"$.keys[1].kid", "b", "$['keys'][1]['kid']"},
      {"/json/keys/[2]/kid", "b", "/json/keys/[2]/kid"},
      {"$.keys[last()]", "{\"kid\":\"b\"}", "$['keys'][1]"},
      {"/json/keys/[last()-1]", "{\"kid\":\"a\"}", "/json/keys/[1]"},
      {"kid", "a", "/json/keys/[1]/kid"},
      {"../../[2]", "{\"kid\":\"b\"}", "/json/keys/[2]"},
      {"kty", nullptr, nullptr},
      {"$.keys[2]", nullptr, nullptr},
      {"/json/keys/[3]", nullptr, nullptr},
      {"$..kid", nullptr, nullptr},
      {".", nullptr, nullptr},
  };
  JsonComponent json;
  json.options = kTree;
  CHECK(json.SetXPath("$") == FormatError::kNoDocument);
  REQUIRE(json.Input(cases[0].value) == 0);
  // Nothing is selected yet, so a relative name has no node to start from, although $.kty exists.
  CHECK_FALSE(json.PathExists("kty"));
  for (auto& c : cases) {
    CAPTURE(c.path);
    CHECK(json.SetXPath(c.path) == (c.value ? 0 : FormatError::kInvalidPath));
    if (c.value == nullptr) continue;
    CHECK(json.GetValue() == c.value);
    CHECK(json.SelectedPath() == c.shown);
  }
}
