/*
 * Converts between UTF-8 and UTF-16 bytes, with the C library as the measure for good text and
 * hand-made bytes for bad text. Counts are in bytes throughout.
 */
#include "netlib/base/encoding/unicode_bytes.h"

#include <doctest/doctest.h>

#include <vector>

#include "netlib/base/encoding/converted.h"

using namespace tarn;
using namespace std::string_view_literals;

TEST_CASE("every character goes to UTF-16 and back") {
  std::string utf32;
  // Takes each character below 0x3000 and then every 97th, leaving out surrogates, which are no
  // characters.
  for (uint32_t character = 1; character <= 0x10FFFF; character += character < 0x3000 ? 1 : 97)
    if (character < 0xD800 || character > 0xDFFF) utf32.append(reinterpret_cast<char*>(&character), 4);
  std::string utf8 = *Converted(utf32, "UTF-32LE", "UTF-8");
  std::string utf16 = *Converted(utf32, "UTF-32LE", "UTF-16LE");

  int count = 0;
  std::vector<char> out(utf8.size() * 2);
  // A null output asks only for the size.
  CHECK(Utf8ToUtf16(nullptr, &count, utf8.data(), static_cast<int>(utf8.size())));
  CHECK(count == static_cast<int>(utf16.size()));
  CHECK(Utf8ToUtf16(out.data(), &count, utf8.data(), static_cast<int>(utf8.size())));
  CHECK((std::string_view(out.data(), count) == utf16));
  CHECK(Utf16ToUtf8(out.data(), &count, utf16.data(), static_cast<int>(utf16.size())));
  CHECK((std::string_view(out.data(), count) == utf8));
}

TEST_CASE("what is not valid stops the conversion there") {
  // Among these are stray and missing continuation bytes, overlong forms, a surrogate and a value
  // above 0x10FFFF.
  for (std::string_view bad :
       {"\x80"sv, "\xC3("sv, "\xC3"sv, "\xE2\x82"sv, "\xC0\xAF"sv, "\xE0\x80\xAF"sv, "\xF0\x80\x80\xAF"sv,
        "\xED\xA0\x80"sv, "\xF4\x90\x80\x80"sv, "\xF8\x88\x80\x80\x80"sv, "\xFF"sv}) {
    CAPTURE(bad);
    std::string text = "ab" + std::string(bad) + "cd";
    int count = -1;
    CHECK_FALSE(Utf8ToUtf16(nullptr, &count, text.data(), static_cast<int>(text.size())));
    // Even on failure the count covers what came before: "ab" is four bytes in UTF-16.
    CHECK(count == 4);
  }
  for (std::u16string bad :
       {std::u16string(1, 0xDC00), std::u16string(1, 0xD800), std::u16string(2, 0xD800)}) {
    int count = -1;
    std::u16string text = u"ab" + bad;
    CHECK_FALSE(Utf16ToUtf8(nullptr, &count, text.data(), static_cast<int>(text.size() * 2)));
    CHECK(count == 2);
  }
}

TEST_CASE("only a UTF-8 name beyond ASCII is taken for one") {
  String out("old");
  CHECK_FALSE(Utf8NameToUtf16("plain", out));
  CHECK_FALSE(Utf8NameToUtf16("caf\xE9", out));
  CHECK(out == "old");
  CHECK(Utf8NameToUtf16("\xC3\xA9", out));
  // The last two zero bytes are a terminator, which ToUtf16Bytes doesn't write.
  CHECK(out == "\xE9\0\0\0"sv);
}
