/*
 * Decodes in place: two hex digits of either case make a byte, a lone sign at the end vanishes,
 * and "==41" stays whole although "=41" alone would be a byte.
 */
#include "netlib/base/encoding/equals_escapes.h"

#include <doctest/doctest.h>

TEST_CASE("bytes behind equals signs are read where they are bytes") {
  struct {
    const char* text;
    const char* expected;
  } cases[] = {{"a=3Db", "a=b"}, {"=e9=E9", "\xE9\xE9"}, {"=G1", "=G1"}, {"abc=", "abc"},
               {"==41", "==41"}, {"x=4", "x=4"},         {"", ""}};
  for (auto& c : cases) {
    CAPTURE(c.text);
    tarn::String text(c.text);
    CHECK(tarn::UnescapeEqualsSigns(text) == 0);
    CHECK(text == c.expected);
  }
}
