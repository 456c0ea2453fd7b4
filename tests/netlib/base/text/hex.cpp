/*
 * Checks conversions between bytes and hexadecimal digits, two dump layouts, reversed byte order
 * and the parsing of numbers at the front of a text.
 */
#include "netlib/base/text/hex.h"

#include <doctest/doctest.h>

#include <string>

#include "netlib/base/text/numbers.h"

using namespace tarn;

TEST_CASE("bytes to digits and back") {
  String digits, bytes;
  CHECK(BytesToHexString("\x0A\xFF", 2, digits) == 0);
  CHECK(digits == "0aff");
  // Adds to the digits already there; true asks for capitals.
  CHECK(BytesToHex("\xBC", 1, true, digits) == 0);
  CHECK(digits == "0affBC");
  CHECK(HexDecodeTo(digits, bytes) == 0);
  CHECK(bytes == "\x0A\xFF\xBC");
  // Digits are taken in pairs, and a pair that cannot be read becomes FF: "zz" gives FF, "0a"
  // gives 0A, and the lone "1" gives FF.
  CHECK(BytesAppendFromHex(bytes, "zz0a1") == 0);
  CHECK(bytes == "\x0A\xFF\xBC\xFF\x0A\xFF");
}

TEST_CASE("a dump shows offset, digits and characters") {
  String dump;
  CHECK(FormatHexDump(dump, "0123456789abcde\n\x7F", 17, "> ") == 0);
  CHECK(dump ==
        "> 00000000  30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 0A    0123456789abcde.\r\n"
        "> 00000010  7F                                                 .               ");
}

TEST_CASE("byte order reversed") {
  String out;
  // Three bytes in a width of 5 are padded with zeros behind; a width of 2 keeps the last two.
  CHECK(BytesAppendReversed(out, "\1\2\3", 3, 5, true) == 0);
  CHECK(out == std::string_view("\3\2\1\0\0", 5));
  out.Clear();
  CHECK(BytesAppendReversed(out, "\1\2\3", 3, 2, false) == 0);
  CHECK(out == "\3\2");
}

TEST_CASE("numbers at the front of a text") {
  CHECK(StrToInt("+12ab") == 12);
  CHECK(StrToInt(" 12") == 0);
  // The value wraps to 32 bits rather than stopping at the largest int.
  CHECK(StrToInt("4294967295") == -1);
  CHECK(StrToInt64("-9223372036854775808") == INT64_MIN);
  CHECK(ParseHexInt("-1Ag") == -26);
  CHECK(ParseHexInt("0x10") == 0);
}

TEST_CASE("a plain dump has 32 pairs to a line") {
  std::string bytes(33, '\xAB');
  String out;
  CHECK(HexDump(bytes.data(), 33, out) == 0);
  std::string line;
  for (int i = 0; i < 31; ++i) line += "AB ";
  // The line break takes the place of the blank after the 32nd pair.
  CHECK((out == line + "AB\r\nAB "));
}
