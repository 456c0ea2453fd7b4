#include "netlib/auth/auth_scheme.h"

#include <algorithm>
#include <iterator>

#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

// A parameter has its "=" behind the first word, a scheme hasn't; nor have the values of a list without quotes, as some
// servers write qop=auth,auth-int.
bool BeginsWithScheme(std::string_view text) {
  const std::string_view word = text.substr(0, text.find_first_of(" =,"));
  if (word.empty() || EqualsIgnoreCase(word, "auth") || EqualsIgnoreCase(word, "auth-int")) return false;
  return !TrimSpaces(text.substr(word.size())).starts_with('=');
}

}  // namespace

const char* AuthSchemeName(AuthScheme scheme) {
  static constexpr const char* kNames[] = {"Basic",     "Digest", "Proprietary", "None",  "NTLM",
                                           "Negotiate", "OAuth",  "Automatic",   "Values"};
  const auto number = static_cast<size_t>(scheme);
  return number < std::size(kNames) ? kNames[number] : "";
}

std::vector<std::string_view> SplitChallenges(std::string_view header_value) {
  std::vector<std::string_view> challenges;
  bool is_quoted = false;
  size_t start = 0;
  for (size_t i = 0; i < header_value.size(); ++i) {
    if (is_quoted && header_value[i] == '\\')
      ++i;
    else if (header_value[i] == '"')
      is_quoted = !is_quoted;
    else if (!is_quoted && header_value[i] == ',' &&
             BeginsWithScheme(TrimSpaces(header_value.substr(i + 1)))) {
      challenges.push_back(TrimSpaces(header_value.substr(start, i - start)));
      start = i + 1;
    }
  }
  challenges.push_back(TrimSpaces(header_value.substr(start)));
  return challenges;
}

}  // namespace tarn
