// Names against patterns with wildcards. Case is folded for A to Z only. Pure functions, for any thread.
#pragma once

#include <string_view>

namespace tarn {

// Which dots of a name count when the mask ends in one: "readme." matches a name without a dot.
enum class MaskDots {
  kAll,
  kNotUnderStar,  // a dot that "*" passed over does not
};

// A file name against the mask of a folder search: "*" and "?", and "*.*" matches names without a dot too.
bool WideWildcardMatch(std::u16string_view name, std::u16string_view mask, bool case_sensitive,
                       MaskDots dots = MaskDots::kAll);

// A text against a pattern with "*", "?", sets such as "[a-f0-9]" and "\" before a character meant literally.
// Members of a set are compared with case in any event.
bool HostMatch(std::string_view text, std::string_view pattern, bool ignore_case);

// HostMatch for file names; a null text counts as empty.
bool WildcardMatch(const char* name, const char* pattern, bool case_sensitive);

}  // namespace tarn
