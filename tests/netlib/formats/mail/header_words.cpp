/*
 * The tests decode and encode mail headers: encoded words in many charsets, folded lines, the
 * Japanese variants and parameters. Most encoders are checked by decoding their output again, and
 * exact texts are compared where the place of a break or an escape matters. Each call stands
 * alone, with no state kept between cases.
 */
#include "netlib/formats/mail/header_words.h"

#include <doctest/doctest.h>

#include <algorithm>

#include "netlib/formats/mail/japanese_headers.h"

using namespace tarn::formats;

namespace {

constexpr int kUtf8 = 65001;

}  // namespace

TEST_CASE("encoded words become text") {
  // White space between two encoded words is dropped, but kept next to plain text. The bytes of
  // neighbouring words are joined before conversion: w6nD gives C3 A9 C3, and the A9 of the next
  // word completes the second character. With an unknown charset the bytes stay as they are, and a
  // word with an unknown encoding letter is left whole. The backslash in the last row prevents a
  // trigraph.
  struct {
    const char* header;
    const char* text;
  } cases[] = {
      // RFC 2047, 8
      {"(=?ISO-8859-1?Q?a?=)", "(a)"},
      {"(=?ISO-8859-1?Q?a?= b)", "(a b)"},
      {"(=?ISO-8859-1?Q?a?= =?ISO-8859-1?Q?b?=)", "(ab)"},
      {"(=?ISO-8859-1?Q?a?=  =?ISO-8859-1?Q?b?=)", "(ab)"},
      {"(=?ISO-8859-1?Q?a?=\r\n     =?ISO-8859-1?Q?b?=)", "(ab)"},
      {"(=?ISO-8859-1?Q?a_b?=)", "(a b)"},
      {"(=?ISO-8859-1?Q?a?= =?ISO-8859-2?Q?_b?=)", "(a b)"},
      {"=?US-ASCII?Q?Keith_Moore?= <moore@cs.utk.edu>", "Keith Moore <moore@cs.utk.edu>"},
      {"=?ISO-8859-1?Q?Andr=E9?= Pirard <PIRARD@vm1.ulg.ac.be>",
       "Andr\xC3\xA9 Pirard <PIRARD@vm1.ulg.ac.be>"},
      {"=?ISO-8859-1?B?SWYgeW91IGNhbiByZWFkIHRoaXMgeW8=?=\r\n "
       "=?ISO-8859-2?B?dSB1bmRlcnN0YW5kIHRoZSBleGFtcGxlLg==?=",
       "If you can read this you understand the example."},
      {"=?iso-8859-8?b?7eXs+SDv4SDp7Oj08A==?=",
       "\u05DD\u05D5\u05DC\u05E9 \u05DF\u05D1 \u05D9\u05DC\u05D8\u05E4\u05E0"},
      // A character split between words; charsets that are unknown or wrong; no words.
      {"x =?UTF-8?B?w6nD?=\r\n =?UTF-8?Q?=A9?= y ", "x \xC3\xA9\xC3\xA9 y "},
      {"=?X-NONE?Q?=E9=zz?=", "\xE9=zz"},
      {"=?UTF-8?Q?=E9?=", "\xE9"},
      {"=?UTF-8?X?b?= =?UTF-8?Q?a =?", "=?UTF-8?X?b?= =?UTF-8?Q?a =?"},
      {"=?UTF-8?B?\?=", ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.header);
    CHECK(DecodeHeaderWords(c.header, kUtf8) == c.text);
  }
  CHECK(DecodeHeaderWords("=?ISO-8859-1?Q?=E9?=", kKeepCharset) == "\xE9");
  // A break followed by white space is a fold and shrinks to one space. The break before "c" has
  // none and stays as a newline, and the fold at the end disappears.
  CHECK(UnfoldAndDecodeHeader("a\r\n \t b\r\nc\r\n ", kUtf8) == "a b\nc");
}

TEST_CASE("text becomes encoded words, and text again") {
  std::string accents, mixed;
  for (int i = 0; i < 60; ++i) {
    accents += "\xC3\xA9";
    // The literal is split because the "e" would otherwise be read as another digit of the escape
    // \x9F.
    mixed += i % 7 == 3 ? "gr\xC3\xBC\xC3\x9F"
                          "e "
                        : "words ";
  }
  struct {
    std::string text;
    const char* charset;
    int line_length;
    int chunk;
  } cases[] = {
      {"caf\xC3\xA9", "UTF-8", 60, 0},
      {accents, "UTF-8", 60, 0},
      {accents, "UTF-8", 60, 1},
      {mixed, "UTF-8", 60, 0},
      {mixed, "UTF-8", 10, 0},
      {mixed, "UTF-8", 0, 0},
      {accents, "X-A-NAME-OF-A-CHARSET-THAT-HAS-MORE-THAN-SIXTY-THREE-BYTES-IN-IT", 60, 0},
      {"plain words on more than a single line", "UTF-8", 10, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    CAPTURE(c.chunk);
    std::string header = FoldAndEncodeHeader(c.text, c.line_length, c.charset, c.chunk);
    // Where char is signed, bytes from 0x80 up are negative, so this demands plain ASCII without
    // zero bytes.
    CHECK(std::all_of(header.begin(), header.end(), [](char byte) { return byte > 0; }));
    // Every line break must be followed by a space, or the next line would not belong to the
    // header. Only the break is erased, as the space is part of the text. At the very end
    // header[end + 2] is the terminating zero, so a trailing break fails the check.
    for (size_t end; (end = header.find("\r\n")) != header.npos; header.erase(end, 2))
      CHECK(header[end + 2] == ' ');
    CHECK(DecodeHeaderWords(header, kUtf8) == c.text);
  }
  CHECK(EncodeBWords("\xC3\xA9", "UTF-8", 0) == "=?UTF-8?B?w6k=?=");
  // Three bytes hold one whole two-byte character and half of another. The encoder does not split
  // it, so each word carries a single character.
  CHECK(EncodeBWords(accents.substr(0, 6), "UTF-8", 3) ==
        "=?UTF-8?B?w6k=?=\r\n =?UTF-8?B?w6k=?=\r\n =?UTF-8?B?w6k=?=");
  // The length is a point to break after and no maximum: "ab cd" has five characters with a limit
  // of 4.
  CHECK(FoldHeader("ab cd ef", 4) == "ab cd\r\n ef");
  // CR and LF each become a space, so text with a line break cannot begin another header field.
  CHECK(FoldHeader("ab\r\nBcc: x abcd ", 100) == "ab  Bcc: x abcd ");
}

TEST_CASE("Japanese headers") {
  // The text is Shift-JIS, where 0x5C can be the second byte of a character and must not be
  // treated as a backslash.
  const std::string kanji = "\x93\xFA\x96\x7B", kana = "\x83\x5C\xB1";  // with a backslash, and in half width
  const std::string text = kanji + " " + kana + " abc, " + kanji + kanji + kanji + kanji;
  for (int line_length : {0, 60, 76}) {
    const std::string header = EncodeJisHeaderText(text, line_length, true, "");
    CAPTURE(header);
    CHECK(header.find(kanji) == header.npos);
    // The half-width B1 comes back as the full-width 83 41, so this round trip is not exact.
    CHECK(DecodeJisHeaderWords(header) == kanji + " \x83\x5C\x83\x41 abc, " + kanji + kanji + kanji + kanji);
  }
  // The charset name may be in either case, and the fold between the Japanese words is dropped.
  // The UTF-8 word is left undecoded, but the space before it goes too.
  CHECK(DecodeJisHeaderWords(
            "a =?iso-2022-jp?q?=1B$BF|K=5C=1B(B?= \r\n =?ISO-2022-JP?B?GyRCRnxLXBsoQg==?= =?UTF-8?Q?b?=") ==
        "a " + kanji + kanji + "=?UTF-8?Q?b?=");
  CHECK(EncodeJisPhrase("\"" + kanji + "\" \"a b\" <c@d>", 0, true, "") ==
        EncodeJisWord(kanji) + " \"a b\" <c@d>");
  // The decoder drops white space between words, so the space survives only if the encoder puts it
  // inside one.
  CHECK(DecodeJisHeaderWords(EncodeJisPhrase(kanji + " " + kanji + " <c@d>", 60, true, "")) ==
        kanji + " " + kanji + " <c@d>");
}

TEST_CASE("header parameters") {
  const std::string kanji = "\x93\xFA\x96\x7B";
  std::string long_name;
  // Twenty times four bytes make 80. The last row below expects the first word to end after 36 of
  // them, which is 18 whole characters, and the other 44 bytes on a line of their own.
  for (int i = 0; i < 20; ++i) long_name += kanji;
  // Quotes and backslashes in a value get a backslash in front, and CR and LF become one space
  // each. Japanese parameters start on a folded line with a tab.
  struct {
    HeaderParameter parameter;
    std::string text;
  } cases[] = {
      {{.name = "name", .value = "a.txt"}, " name=\"a.txt\""},
      {{.name = "name", .value = "a\"; x=\"\\\r\nBcc: b"}, " name=\"a\\\"; x=\\\"\\\\  Bcc: b\""},
      {{.name = "name", .value = "\xC3\xA9", .charset = "UTF-8"}, " name=\"=?UTF-8?B?w6k=?=\""},
      {{.name = "name", .value = kanji, .is_japanese = true}, "\r\n\tname=\"" + EncodeJisWord(kanji) + "\""},
      {{.name = "n", .value = long_name, .is_japanese = true},
       "\r\n\tn=\"" + EncodeJisWord(long_name.substr(0, 36)) + "\r\n\t" +
           EncodeJisWord(long_name.substr(36)) + "\""},
  };
  for (auto& c : cases) {
    std::string header;
    EncodeHeaderParameter(c.parameter, &header);
    CHECK(header == c.text);
  }
}
