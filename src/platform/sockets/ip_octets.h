// Internet addresses between their text and their octets as certificates hold them: 4 of IPv4, 16 of IPv6.
#pragma once

#include <string>
#include <string_view>

namespace tarn::platform {

// Empty for a text that isn't an address in its usual form: "127.1" isn't, nor is an address with a scope.
std::string IpOctetsFromText(const char* text);
std::string IpTextFromOctets(std::string_view octets);  // empty for another number of them

}  // namespace tarn::platform
