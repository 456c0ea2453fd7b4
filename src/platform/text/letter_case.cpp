/*
 * Changes or compares the case of UTF-16 text one unit at a time, so a result has as many units as
 * its input. The work is done in MapUnit(), which splits ASCII from the rest; its callers differ
 * in the two mappings they hand it. Folded text is for comparing, and both sides must have gone
 * through FoldCase().
 */
#include "platform/text/letter_case.h"

#include <wctype.h>

#include <algorithm>
#include <clocale>

#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

using MapAscii = char (*)(char);
using MapOther = wint_t (*)(wint_t, locale_t);

char16_t MapUnit(char16_t unit, MapAscii ascii, MapOther other) {
  static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);  // whatever the process has
  if (unit < 0x80) return static_cast<char16_t>(ascii(static_cast<char>(unit)));
  // Without the locale, units from 0x80 on stay as they are, while ASCII still changes.
  return unicode == nullptr ? unit : static_cast<char16_t>(other(unit, unicode));
}

std::u16string Mapped(std::u16string_view text, MapAscii ascii, MapOther other) {
  std::u16string mapped(text);
  std::ranges::transform(mapped, mapped.begin(), [&](char16_t unit) { return MapUnit(unit, ascii, other); });
  return mapped;
}

}  // namespace

std::u16string ToUpperCase(std::u16string_view text) {
  return Mapped(text, ToUpperAscii, towupper_l);
}

std::u16string ToLowerCase(std::u16string_view text) {
  return Mapped(text, ToLowerAscii, [](wint_t unit, locale_t unicode) {
    constexpr wint_t kDottedI = 0x130;  // which the locale takes for the other one
    return unit == kDottedI ? unit : towlower_l(unit, unicode);
  });
}

// Up first and then down, so that letters with a common capital meet: U+03C2 goes to U+03A3 and on
// to U+03C3, where U+03C3 itself ends too.
char16_t FoldCase(char16_t unit) {
  return MapUnit(unit, ToLowerAscii, [](wint_t other, locale_t unicode) {
    return towlower_l(towupper_l(other, unicode), unicode);
  });
}

std::u16string FoldCase(std::u16string_view text) {
  std::u16string folded(text);
  for (char16_t& unit : folded) unit = FoldCase(unit);
  return folded;
}

bool DifferInCaseAtMost(std::u16string_view a, std::u16string_view b) {
  return std::ranges::equal(a, b, [](char16_t x, char16_t y) { return FoldCase(x) == FoldCase(y); });
}

}  // namespace tarn::platform
