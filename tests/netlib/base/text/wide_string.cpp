/*
 * Checks WideString and the path, number and identifier helpers that write into it, along with
 * TextValue, which gives one text in narrow and UTF-16 form. A WideString can refer to its
 * caller's text without copying it, and takes its own copy once it is edited. Conversions refuse
 * invalid input and keep the old text.
 */
#include "netlib/base/text/wide_string.h"

#include <doctest/doctest.h>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_value.h"

using namespace tarn;

TEST_CASE("a borrowed text is its caller's until the string edits it") {
  char16_t text[] = u"a/b";
  WideString string;
  // With false the string only points at the array, so the change on the next line shows through
  // it.
  string.Assign(text, false);
  text[0] = u'x';
  CHECK(string.View() == u"x/b");
  // The edit must work on a copy, leaving the caller's slash in place.
  string.ReplaceChar(u'/', u'\\');
  CHECK(string.View() == u"x\\b");
  CHECK(std::u16string_view(text) == u"x/b");

  string.Assign(text, false);
  // Copying a borrowing string copies the characters, so the later change to the array does not
  // reach it.
  WideString copy = string;
  text[0] = u'a';
  CHECK(copy.View() == u"x/b");
}

TEST_CASE("editing wide strings") {
  // Concat3 and Assign are given the string's own text, which must survive until it is copied. A
  // lone backslash is a root and is not removed. FormatHex64 with true drops leading zeros but
  // leaves one digit for 0.
  struct {
    const char16_t* before;
    void (*edit)(WideString&);
    const char16_t* after;
  } cases[] = {
      {u"aXbXc", [](WideString& s) { s.Replace(u"X", u"YY"); }, u"aYYbYYc"},
      {u"aaa", [](WideString& s) { s.Replace(u"aa", nullptr); }, u"a"},
      {u"abcdef", [](WideString& s) { s.Erase(2, 2); }, u"abef"},
      {u"abcdef", [](WideString& s) { s.Erase(4, 99); }, u"abcd"},
      {u"ab", [](WideString& s) { s.Concat3(s.Text(), -1, u"xyz", 2, nullptr, 0); }, u"ababxy"},
      {u"ab", [](WideString& s) { s.Assign(s.Text() + 1, true); }, u"b"},
      {u"C:\\", [](WideString& s) { s.AppendSeparator(); }, u"C:\\"},
      {u"\\", [](WideString& s) { s.RemoveTrailingSeparator(); }, u"\\"},
      {u"", [](WideString& s) { FormatHex64(s, 0, true); }, u"0"},
      {u"", [](WideString& s) { FormatHex64(s, 0x1F, false); }, u"000000000000001F"},
  };
  for (size_t row = 0; row < std::size(cases); ++row) {
    CAPTURE(row);
    WideString string(cases[row].before);
    cases[row].edit(string);
    CHECK(string.View() == cases[row].after);
  }
}

TEST_CASE("a narrow text that is not valid is refused") {
  WideString string(u"old");
  CHECK(string.FromNarrow("caf\xE9") == Error::kConversionFailed);
  CHECK(string.View() == u"old");
  CHECK(string.FromNarrow("caf\xC3\xA9") == 0);
  CHECK(string.View() == u"caf\xE9");

  TextValue value;
  // C0 AF is an overlong form of the slash, which UTF-8 does not allow.
  CHECK(value.SetNarrow("\xC0\xAF", 65001) == nullptr);
  CHECK(std::u16string_view(value.SetNarrow("\xC3\xA9", 65001)) == u"\xE9");
  CHECK(value.SetUtf16(u"\xE9") == 0);
  CHECK(std::string_view(value.GetNarrow(1252)) == "\xE9");
}

TEST_CASE("paths are joined with one separator") {
  // Just one separator is taken from the front of the part, so "a\\" with "\\\\b" still has two.
  // Slashes become backslashes, and an empty part leaves a separator at the end.
  struct {
    const char16_t* path;
    const char16_t* part;
    const char16_t* joined;
  } cases[] = {
      {u"a\\", u"\\b", u"a\\b"}, {u"a", u"b/c", u"a\\b\\c"},    {u"", u"b", u"b"},
      {u"a", u"/b", u"a\\b"},    {u"a\\", u"\\\\b", u"a\\\\b"}, {u"a", u"", u"a\\"},
  };
  for (size_t row = 0; row < std::size(cases); ++row) {
    CAPTURE(row);
    WideString path(cases[row].path);
    PathJoin(path, 1, &cases[row].part);
    CHECK(path.View() == cases[row].joined);
  }
  WideString first, rest;
  PathSplitFirst(&first, &rest, u"dir/sub/file");
  CHECK(first.View() == u"dir");
  CHECK(rest.View() == u"sub\\file");
  // A leading separator is a first part of its own.
  PathSplitFirst(&first, &rest, u"/file");
  CHECK(first.View() == u"\\");
  CHECK(rest.View() == u"file");
}

TEST_CASE("identifiers have the registry's form") {
  // The first three groups are stored low byte first, so 33 22 11 00 prints as 00112233; the last
  // eight bytes print in order.
  const uint8_t bytes[] = {0x33, 0x22, 0x11, 0x00, 0x55, 0x44, 0x77, 0x66,
                           0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  WideString first, second;
  first.NewGuid(bytes);
  CHECK(first.View() == u"00112233-4455-6677-8899-AABBCCDDEEFF");
  // Without bytes a new identifier is made each time: 32 digits and 4 hyphens.
  first.NewGuid(nullptr);
  second.NewGuid(nullptr);
  CHECK(first.Length() == 36);
  CHECK_FALSE(first == second);
}

TEST_CASE("a bounded append never leaves the buffer") {
  char16_t buffer[6] = u"ab";
  // Six units hold five characters and the terminator, so "cdefgh" is cut after e. Once the buffer
  // is full, a further append changes nothing.
  WideString::AppendBounded(buffer, 6, u"cdefgh", -1);
  CHECK(std::u16string_view(buffer) == u"abcde");
  WideString::AppendBounded(buffer, 6, u"x", 1);
  CHECK(std::u16string_view(buffer) == u"abcde");
}
