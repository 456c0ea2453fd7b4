#include "netlib/http/login.h"

#include <algorithm>

#include "netlib/base/text/text_helpers.h"

namespace tarn {

void HttpLogin::TakeChallenge(std::string_view header_value) {
  if (!IsApplications()) authorization.clear();
  for (std::string_view text : SplitChallenges(header_value)) {
    const std::string_view word = text.substr(0, text.find(' '));
    const std::string_view rest = text.substr(std::min(word.size() + 1, text.size()));
    if (EqualsIgnoreCase(word, "Digest")) (void)digest.ParseChallenge(rest);
    if (IsConnections() && EqualsIgnoreCase(word, AuthSchemeName(scheme))) challenge = rest;
  }
}

void HttpLogin::ForgetChallenges(bool with_digest) {
  challenge.clear();
  round = 0;
  if (with_digest) digest.Reset();
}

}  // namespace tarn
