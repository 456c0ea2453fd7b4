#include "netlib/auth/auth_scheme.h"

#include <iterator>

namespace tarn {

const char* AuthSchemeName(AuthScheme scheme) {
  static constexpr const char* kNames[] = {"Basic",     "Digest", "Proprietary", "None",  "NTLM",
                                           "Negotiate", "OAuth",  "Automatic",   "Values"};
  const auto number = static_cast<size_t>(scheme);
  return number < std::size(kNames) ? kNames[number] : "";
}

}  // namespace tarn
