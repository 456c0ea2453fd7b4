/*
 * Checks three scanners: ParseDecimalDigits moves the caller's view past what it read,
 * StringToDouble reports where it stopped, and FindBytes searches counted bytes. The C library's
 * strtod supplies the expected results for the floating-point texts.
 */
#include "netlib/base/text/scan.h"

#include <doctest/doctest.h>

#include <cmath>
#include <cstdlib>
#include <random>
#include <string>

using namespace tarn;

TEST_CASE("decimal digits are read in a fixed or a free width") {
  // A fixed width needs that many digits, and failure leaves the view unmoved. In free width a
  // leading zero before more digits is refused, no digits give 0, and too large a number is held
  // at 2147483647 with its digits consumed.
  struct {
    std::string_view text;
    int width, value;
    std::string_view rest;
  } cases[] = {
      {"123", 2, 12, "3"},
      {"1x", 2, -1, "1x"},
      {"1", 2, -1, "1"},
      {"120x", 0, 120, "x"},
      {"007", 0, -1, "007"},
      {"x", 0, 0, "x"},
      {"99999999999", 0, 2147483647, ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    std::string_view text = c.text;
    CHECK(ParseDecimalDigits(&text, c.width) == c.value);
    CHECK(text == c.rest);
  }
}

TEST_CASE("floating-point numbers are read as the C library reads them") {
  for (const char* text :
       {"  -1.5e3xyz", "1.5e", "1.5e+", "+.5", "5.", ".", "-", "e5", "", "1e400", "-1e-400", "0e999999999999",
        "1e999999999999", "0.00001e310", "123456789012345678901234567890", "4.9406564584124654e-324",
        "1.7976931348623157e308", "1..2"}) {
    CAPTURE(text);
    char* expected_end = nullptr;
    double expected = std::strtod(text, &expected_end);
    const char* end = nullptr;
    double value = StringToDouble(text, &end);
    // Compared exactly, so even an error in the last bit fails.
    CHECK(value == expected);
    CHECK(end == expected_end);
  }
  std::mt19937_64 random(3);
  for (int i = 0; i < 2000; ++i) {
    // Up to 20 digits on either side of the point, with exponents from -300 to 299.
    std::string text = std::to_string(random()) + "." + std::to_string(random()) + "e" +
                       std::to_string(static_cast<int>(random() % 600) - 300);
    REQUIRE(StringToDouble(text.c_str(), nullptr) == std::strtod(text.c_str(), nullptr));
  }
}

TEST_CASE("bytes are found where they lie completely inside") {
  // Zero is a byte like any other here; a match that would end past the given length does not
  // count.
  CHECK(FindBytes("a\0bc", 4, "\0b", 2) == 1);
  CHECK(FindBytes("abcab", 4, "ab", 2) == 0);
  CHECK(FindBytes("xxab", 3, "ab", 2) == -1);
  CHECK(FindBytes("ab", 2, "abc", 3) == -1);
}
