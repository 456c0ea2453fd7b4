// The schemes by which HTTP servers and proxies are told who asks, with the numbers that settings have for them.
#pragma once

#include <string_view>
#include <vector>

namespace tarn {

enum class AuthScheme : unsigned char {
  kBasic = 0,
  kDigest = 1,
  kProprietary = 2,  // the application gives the whole value
  kNone = 3,
  kNtlm = 4,
  kNegotiate = 5,
  kOAuth = 6,  // as kProprietary
  kAutomatic = 7,
  kValues = 8,
};

const char* AuthSchemeName(AuthScheme scheme);  // "Basic"; empty for another number

// A server may write several challenges into one line: "Basic realm=\"x\", Digest realm=\"y\", nonce=\"z\"" has two.
std::vector<std::string_view> SplitChallenges(std::string_view header_value);

}  // namespace tarn
