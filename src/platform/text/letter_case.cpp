#include "platform/text/letter_case.h"

#include <wctype.h>

#include <algorithm>
#include <clocale>

#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

std::u16string Mapped(std::u16string_view text, char (*ascii)(char), wint_t (*other)(wint_t, locale_t)) {
  static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);  // whatever the process has
  std::u16string mapped(text);
  std::ranges::transform(mapped, mapped.begin(), [&](char16_t unit) {
    if (unit < 0x80) return static_cast<char16_t>(ascii(static_cast<char>(unit)));
    return unicode == nullptr ? unit : static_cast<char16_t>(other(unit, unicode));
  });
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

}  // namespace tarn::platform
