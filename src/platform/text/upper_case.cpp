/*
 * Turns UTF-16 text to upper case in place on a copy, unit by unit, so the length stays: ASCII
 * through ToUpperAscii(), the rest through a locale object of its own.
 */
#include "platform/text/upper_case.h"

#include <wctype.h>

#include <clocale>

#include "platform/text/ascii.h"

namespace tarn::platform {

std::u16string ToUpperCase(std::u16string_view text) {
  // Made once; if that fails, units from 0x80 on stay unchanged.
  static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);  // whatever the process has
  std::u16string upper(text);
  for (char16_t& unit : upper) {
    if (unit < 0x80)
      unit = static_cast<char16_t>(ToUpperAscii(static_cast<char>(unit)));
    else if (unicode != nullptr)
      unit = static_cast<char16_t>(towupper_l(unit, unicode));
  }
  return upper;
}

}  // namespace tarn::platform
