/*
 * Checks StringTokenizer, which is given a text and delimiters by SetText and then hands out one
 * token per call until HasEnded. Its two switches decide whether empty tokens are skipped and
 * whether quotes protect delimiters.
 */
#include "netlib/base/text/string_tokenizer.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

using namespace tarn;

TEST_CASE("a text is cut at any of the delimiters") {
  // Quotes stay in the tokens. An escaped quote or one of the other kind does not close a quoted
  // part, and an unclosed one runs to the end.
  struct {
    const char* text;
    const char* delimiters;
    bool skip_leading;
    bool honour_quotes;
    std::vector<std::string> tokens;
  } cases[] = {
      {"  ab\r\ncd", " \r\n\t", true, false, {"ab", "cd"}},
      {"a,,b,", ",", true, false, {"a", "b"}},
      {"a,,b,", ",", false, false, {"a", "", "b"}},
      {",;,", ",;", true, false, {}},
      {"", ",", false, false, {}},
      {"a b", nullptr, true, false, {"a b"}},
      {"x \"a b\" y", " ", true, true, {"x", "\"a b\"", "y"}},
      {"x \"a b\" y", " ", true, false, {"x", "\"a", "b\"", "y"}},
      {"k='a \"b' 'c d'\"e f\" g", " ", true, true, {"k='a \"b'", "'c d'\"e f\"", "g"}},
      {"\"a\\\" b\" c", " ", true, true, {"\"a\\\" b\"", "c"}},
      {"a 'b c", " ", true, true, {"a", "'b c"}},
      {"a 'b c\\", " ", true, true, {"a", "'b c\\"}},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    StringTokenizer tokenizer;
    // Leaves a text half read, so the next SetText must discard the rest.
    REQUIRE(tokenizer.SetText("left over", " ") == 0);
    tokenizer.NextToken();
    REQUIRE(tokenizer.SetText(c.text, c.delimiters) == 0);
    tokenizer.SkipLeadingDelimiters(c.skip_leading);
    tokenizer.HonourQuotes(c.honour_quotes);
    std::vector<std::string> tokens;
    // HasEnded is asked after each call, as an empty token is a valid result.
    for (const char* token = tokenizer.NextToken(); !tokenizer.HasEnded(); token = tokenizer.NextToken()) {
      tokens.emplace_back(token);
    }
    CHECK(tokens == c.tokens);
  }
}
