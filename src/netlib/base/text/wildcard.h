// Names against patterns with wildcards. Case is folded for A to Z only. Pure functions, for any thread.
#pragma once

#include <string_view>

#include "platform/text/mask.h"

namespace tarn {

// File names against the mask of a folder search.
using platform::MaskDots;
using platform::WideWildcardMatch;

// A text against a pattern with "*", "?", sets such as "[a-f0-9]" and "\" before a character meant literally.
// Members of a set are compared with case in any event.
bool HostMatch(std::string_view text, std::string_view pattern, bool ignore_case);

// HostMatch for file names; a null text counts as empty.
bool WildcardMatch(const char* name, const char* pattern, bool case_sensitive);

}  // namespace tarn
