#include "netlib/http/login.h"

#include <algorithm>

#include "netlib/base/text/text_helpers.h"

namespace tarn {

void HttpLogin::TakeChallenge(std::string_view header_value) {
  const std::string_view word = header_value.substr(0, header_value.find(' '));
  const std::string_view rest = header_value.substr(std::min(word.size() + 1, header_value.size()));
  if (!IsApplications()) authorization.clear();
  if (EqualsIgnoreCase(word, "Digest")) (void)digest.ParseChallenge(rest);
  if (IsConnections() && EqualsIgnoreCase(word, AuthSchemeName(scheme))) challenge = rest;
}

void HttpLogin::ForgetChallenges(bool with_digest) {
  challenge.clear();
  round = 0;
  if (with_digest) digest.Reset();
}

}  // namespace tarn
