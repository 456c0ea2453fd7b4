/*
 * Encodes byte strings and decodes them in place, with both alphabets, with line breaks, and with
 * strict and lenient reading of damaged text. Encoded does the encoding for the first two tests
 * and checks its result code.
 */
#include "netlib/base/encoding/base64.h"

#include <doctest/doctest.h>

#include <random>

#include "netlib/base/errors.h"

using namespace tarn;
using namespace std::string_view_literals;

namespace {

String Encoded(std::string_view bytes, const Base64Format& format = {}) {
  String out;
  CHECK(Base64Encode(out, bytes.data(), static_cast<int>(bytes.size()), format) == 0);
  return out;
}

}  // namespace

TEST_CASE("the vectors of RFC 4648, in both alphabets") {
  struct {
    std::string_view bytes;
    const char *text, *url_safe;
  } cases[] = {
      {"", "", ""},
      {"f", "Zg==", "Zg"},
      {"fo", "Zm8=", "Zm8"},
      {"foo", "Zm9v", "Zm9v"},
      {"foob", "Zm9vYg==", "Zm9vYg"},
      {"fooba", "Zm9vYmE=", "Zm9vYmE"},
      {"foobar", "Zm9vYmFy", "Zm9vYmFy"},
      {"\xFB\xFF\0"sv, "+/8A", "-_8A"},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    CHECK(Encoded(c.bytes) == c.text);
    // The last case gives the six-bit values 62, 63, 60 and 0: the first two are the characters in
    // which the alphabets differ. The URL-safe form also drops the padding, so it is decoded
    // without strict.
    CHECK(Encoded(c.bytes, {.url_safe = true}) == c.url_safe);
    String text(c.text), url_safe(c.url_safe);
    CHECK(Base64Decode(text, {.strict = true}) == 0);
    CHECK(text == c.bytes);
    CHECK(Base64Decode(url_safe, {.url_safe = true}) == 0);
    CHECK(url_safe == c.bytes);
  }
}

TEST_CASE("long texts are broken into lines and come back") {
  struct {
    int line_length, characters;
  } cases[] = {{64, 64}, {76, 76}, {70, 64}, {0, 64}};
  std::mt19937 random(7);
  for (auto& c : cases) {
    CAPTURE(c.line_length);
    // 48 bytes fill a line of 64 characters and 57 one of 76; 49 and 58 are the first lengths that
    // need a second line.
    for (int length : {1, 48, 49, 57, 58, 1000}) {
      std::string bytes(length, '\0');
      for (char& byte : bytes) byte = static_cast<char>(random());
      String text = Encoded(bytes, {.line_breaks = true, .line_length = c.line_length});
      // A length of 70 breaks at 64, not at 68, and 0 also means 64.
      CHECK(BytesFind(text, "\r\n", 0) == (length > c.characters / 4 * 3 ? c.characters : -1));
      CHECK_FALSE(text.EndsWith("\r\n"));
      CHECK(Base64Decode(text, {.strict = true, .ignore_whitespace = true}) == 0);
      CHECK((text == bytes));
    }
  }
}

TEST_CASE("strict decoding refuses what lenient decoding passes over") {
  struct {
    const char* text;
    std::string_view lenient;
    bool strict;
  } cases[] = {
      {"TWE", "Ma", false},    {"TWE=", "Ma", true},    {"TQ=", "M", false},
      {"TQ==", "M", true},     {"TWFuT", "Man", false}, {"T=", "L", false},
      {"TW*Fu", "Man", false}, {"TW Fu", "Man", false}, {"TWFu=TWFu", "Man", true},
  };
  // A single character left at the end gives nothing, but "T=" gives a byte: T is 19, and 19
  // shifted by two is 76, the letter L. Decoding ends at the first complete padding, so
  // "TWFu=TWFu" gives "Man" even when strict.
  for (auto& c : cases) {
    CAPTURE(c.text);
    String lenient(c.text), strict(c.text);
    CHECK(Base64Decode(lenient) == 0);
    CHECK(lenient == c.lenient);
    CHECK(Base64Decode(strict, {.strict = true}) == (c.strict ? 0 : Error::kRefused));
  }
  String plus("TW+Fu");
  CHECK(Base64Decode(plus, {.url_safe = true, .strict = true}) == Error::kRefused);
}
