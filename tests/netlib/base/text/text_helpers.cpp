/*
 * Checks comparison and search on plain C strings, including bytes above 7F and empty search
 * texts.
 */
#include "netlib/base/text/text_helpers.h"

#include <doctest/doctest.h>

#include <string>

using namespace tarn;

TEST_CASE("texts compare by unsigned bytes, up to the first difference or the end") {
  CHECK(StrNCmpA("ab", "ac", 1) == 0);
  CHECK(StrNCmpA("ab", "ac", 2) == -1);
  // C3 would be negative as a signed char and sort before "a".
  CHECK(StrNCmpA("\xC3", "a", 1) > 0);
  CHECK(StrNCmpA("a", "a", 9) == 0);
  CHECK(StrNICmpA("ABC", "abd", 2) == 0);
  CHECK(StrNICmpA("ABC", "abd", 3) == -1);
}

TEST_CASE("finding characters and texts") {
  const char* text = "Content-Type";
  CHECK(StrIStrA(text, "TYPE") == text + 8);
  // An empty text is not found here, though StrFind finds it at the front.
  CHECK(StrIStrA("", "") == nullptr);
  CHECK(StrFind(text, "") == text);
  // The terminator can be searched for too.
  CHECK(StrChr(text, 0) == text + 12);
  CHECK(HasNonAscii("A\xC3\xA9", 3));
  CHECK_FALSE(HasNonAscii("A\xC3\xA9", 1));
  CHECK(HasWildcards("a[0]"));
}
