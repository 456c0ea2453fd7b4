#include "drvsuplib/misc/text.h"

#include <doctest/doctest.h>

#include "platform/errors.h"

using namespace tarn;

TEST_CASE("identifiers are read strictly, but for what stands in the places of the hyphens") {
  struct {
    const char* text;
    bool is_valid;
  } cases[] = {
      {"{4AADC6C1-6064-436D-8DD1-287536212007}", true},  {"{4aadc6c1160642436d38dd1f287536212007}", true},
      {"4AADC6C1-6064-436D-8DD1-287536212007", false},   {"{4AADC6C16-064-436D-8DD1-287536212007}", false},
      {"{4AADC6C1-6064-436D-8DD1-28753621200G}", false},
  };
  platform::Guid expected = {};
  REQUIRE(StringToGuidA(cases[0].text, &expected));
  for (auto& c : cases) {
    CAPTURE(c.text);
    platform::Guid guid = {};
    CHECK(StringToGuidA(c.text, &guid) == c.is_valid);
    if (c.is_valid) CHECK(guid == expected);
  }
  platform::Guid guid;
  CHECK_FALSE(StringToGuidA(std::string(100, '0').c_str(), &guid));
  CHECK(platform::GetLastError() == 111);
}

TEST_CASE("version numbers, and where a text's digits begin") {
  uint32_t number = 0;
  CHECK((DsParseVersionNumber(u"24.08", &number) && number == 24));
  for (std::u16string_view wrong : {u".5", u"1.2.3", u"2a"})
    CHECK_FALSE(DsParseVersionNumber(wrong, &number));
  CHECK_FALSE(DsIsNonZeroVersionNumber(u"0.7"));
  CHECK(DsFindFirstDigit(u"tarn24") == 4);
  CHECK(DsFindFirstDigit(u"tarn") == 4);
  CHECK(DsCompareCharsIgnoreCase(u"TARNx", u"tarny", 4) == 0);
  CHECK(DsCompareCharsIgnoreCase(u"TARNx", u"tarny", 5) < 0);
  CHECK(DsCompareStrings(u"TARN", u"tarn") != 0);
}
