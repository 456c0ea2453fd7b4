// File names against the mask of a folder search: "*" and "?", and "*.*" matches names without a dot too.
#pragma once

#include <string_view>

namespace tarn::platform {

// Which dots of a name count when the mask ends in one: "readme." matches a name without a dot.
enum class MaskDots {
  kAll,
  kNotUnderStar,  // a dot that "*" passed over does not
};

// Case is folded for A to Z only.
bool WideWildcardMatch(std::u16string_view name, std::u16string_view mask, bool case_sensitive,
                       MaskDots dots = MaskDots::kAll);

}  // namespace tarn::platform
