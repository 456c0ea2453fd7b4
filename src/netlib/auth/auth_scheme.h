// The schemes by which HTTP servers and proxies are told who asks, with the numbers that settings have for them.
#pragma once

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

}  // namespace tarn
