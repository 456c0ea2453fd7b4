/*
 * Converts between Shift_JIS and ISO-2022-JP in both directions. Two-byte characters are compared
 * with the C library's converter, while kana marks and broken input have expected bytes of their
 * own.
 */
#include "netlib/base/encoding/japanese.h"

#include <doctest/doctest.h>

#include "netlib/base/encoding/converted.h"

using namespace tarn;

TEST_CASE("every character of JIS X 0208 travels and comes back") {
  int compared = 0;
  for (int lead = 0x81; lead <= 0xEF; ++lead) {
    for (int trail = 0x40; trail <= 0xFC; ++trail) {
      std::string sjis = {static_cast<char>(lead), static_cast<char>(trail)};
      auto utf8 = Converted(sjis, "SJIS", "UTF-8");
      auto jis = utf8 ? Converted(*utf8, "UTF-8", "ISO-2022-JP") : std::nullopt;
      // Pairs without a character are skipped, and so are leads from 0xA0 to 0xDF, since
      // half-width kana there are single bytes.
      if (!jis || (lead >= 0xA0 && lead < 0xE0)) continue;
      String there, back;
      REQUIRE(SjisToJis(there, sjis.c_str()) == 0);
      REQUIRE(there == *jis);
      REQUIRE(JisToSjis(back, jis->c_str()) == 0);
      REQUIRE(back == sjis);
      ++compared;
    }
  }
  // Without this count the test would pass even if each pair had been skipped.
  CHECK(compared > 6000);
}

TEST_CASE("half-width kana, line ends and broken characters") {
  struct {
    const char* sjis;
    const char* jis;
  } cases[] = {
      {"\xB6\xDE", "\x1B$B\x25\x2C\x1B(B"},                  // ka with the voiced mark is one character
      {"\xCA\xDF\xCA\xDE", "\x1B$B\x25\x51\x25\x50\x1B(B"},  // ha takes both marks
      {"\xB1\xDE", "\x1B$B\x25\x22\x21\x2B\x1B(B"},          // a takes none
      {"a\x82\xA0\r\nb", "a\x1B$B\x24\x22\x1B(B\r\nb"},
      {"\x82\xA0\x82", "\x1B$B\x24\x22\x1B(B"},
      {"\x82\xA0\x82\n", "\x1B$B\x24\x22\x1B(B\x82\n"},
  };
  for (auto& c : cases) {
    String out;
    CHECK(SjisToJis(out, c.sjis) == 0);
    CHECK(out == c.jis);
  }
  struct {
    const char* jis;
    const char* sjis;
  } back[] = {
      {"\x1B$@\x24\x22\x1B(Jb",
       "\x82\xA0"
       "b"},
      {"\x1B$B\x24\x22\x24", "\x82\xA0"},
      {"\x1B$B\x24\nb", "\nb"},
      {"a\x1B$", "a"},
  };
  // The older escapes are read too. Half a character is dropped at the end of the text or before a
  // line end, and the line end also returns to ASCII.
  for (auto& c : back) {
    String out;
    CHECK(JisToSjis(out, c.jis) == 0);
    CHECK(out == c.sjis);
  }
}
