/*
 * Looks up charset names and converts bytes between code pages, with attention to what the output
 * string holds after an error or an empty input.
 */
#include "netlib/base/encoding/code_pages.h"

#include <doctest/doctest.h>

#include "netlib/base/errors.h"
#include "platform/text/text.h"

using namespace tarn;
using namespace std::string_view_literals;

TEST_CASE("a charset name gives its code page") {
  struct {
    const char* name;
    int code_page;
  } cases[] = {
      {"utf-8", 65001},
      {"Utf-8", 65001},
      {"Shift_JIS", 932},
      {"UTF-16", 1200},
      {"UNICODEFFFE", 1201},
      {"csiso2022jp", 50221},
      {"x-mac-thai", 10021},
      {"UTF8", -1},
      {"UTF-16LE", -1},
      {" utf-8", -1},
      {"", -1},
      {nullptr, -1},
  };
  // Case is ignored, but otherwise the whole name must match: a missing hyphen, a leading space or
  // a null pointer gives -1.
  for (auto& c : cases) {
    CAPTURE(c.name);
    CHECK(CharsetToCodePage(c.name) == c.code_page);
  }
}

TEST_CASE("text changes its code page, or stays when it can't") {
  struct {
    std::string_view bytes;
    int from, to, error;
    std::string_view result;
  } cases[] = {
      {"caf\xE9", 1252, 65001, 0, "caf\xC3\xA9"},
      {"\xE2\x82\xAC 5", 65001, 1252, 0, "\x80 5"},
      {"\xE2\x82\xAC 5", 65001, 28591, 0, "? 5"},
      {"\u3042\u20AC\u3042", 65001, 50220, 0, "\x1B$B$\"\x1B(B?\x1B$B$\"\x1B(B"},
      {"a\0b"sv, 1252, 65001, 0, "a\0b"sv},
      {"", 1252, 65001, 0, ""},
      {"\xC3(", 65001, 1252, Error::kConversionFailed, "old"},
      {"text", 57002, 65001, Error::kConversionFailed, "old"},  // the system has no converter for it
  };
  // A character that the target lacks becomes a question mark and is no error. Bytes that are
  // invalid in the source are one, and then the output keeps its old text.
  for (auto& c : cases) {
    CAPTURE(c.bytes);
    String out("old");
    CHECK(CodePageConvert(c.bytes.data(), static_cast<int>(c.bytes.size()), c.from, c.to, out) == c.error);
    CHECK(out == c.result);
  }
}

TEST_CASE("UTF-16 bytes end without a terminator") {
  String out("old");
  CHECK(ToUtf16Bytes("", 65001, out) == 0);
  // Empty input succeeds without touching the output, whereas CodePageConvert empties it.
  CHECK(out == "old");
  CHECK(ToUtf16Bytes("A\xC3\xBC", 65001, out) == 0);
  CHECK(out == "A\0\xFC\0"sv);
  CHECK(ToUtf16Bytes("\xFF", 65001, out) == Error::kConversionFailed);
}
