// Time zones as dates in texts name them: "+05:30", "GMT", "CEST". An abbreviation means what this system has always
// taken it for, also where others read it differently ("BST" is 3 hours west).
#pragma once

#include <string_view>

namespace tarn {

// Reads a zone at the front of the text and passes over it. Both numbers are negative west of UTC. 0, or
// Error::kRefused when there is none.
[[nodiscard]] int TimeZoneAbbrevToOffset(std::string_view* text, int* hours, int* minutes);

}  // namespace tarn
