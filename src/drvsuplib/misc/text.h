// Small questions about texts that the installer and the road to the driver share.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/system/guid.h"
#include "platform/text/mask.h"

namespace tarn {

// A file name against the mask of a listing: "*.*" matches "readme" too, and "readme." only names without a dot.
inline bool DsMatchWildcard(std::u16string_view name, std::u16string_view mask, bool case_sensitive) {
  return platform::WideWildcardMatch(name, mask, case_sensitive, platform::MaskDots::kNotUnderStar);
}

// 0 when the first `count` characters are the same, whatever their case.
int DsCompareCharsIgnoreCase(std::u16string_view a, std::u16string_view b, size_t count);
int DsCompareStrings(std::u16string_view a, std::u16string_view b);

// 38 characters in braces, in either case. What stands in the places of the hyphens doesn't count if it is a digit.
[[nodiscard]] bool StringToGuidW(std::u16string_view text, platform::Guid* guid);
[[nodiscard]] bool StringToGuidA(const char* text, platform::Guid* guid);  // in the machine's code page

// "24.0" is 24: digits with one dot at most, not at the start.
[[nodiscard]] bool DsParseVersionNumber(std::u16string_view text, uint32_t* number);
bool DsIsNonZeroVersionNumber(std::u16string_view text);
size_t DsFindFirstDigit(std::u16string_view text);  // the text's length when it has none

}  // namespace tarn
