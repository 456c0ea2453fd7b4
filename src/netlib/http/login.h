// What a client knows of its login at one side: at the server, or at a proxy.
#pragma once

#include <string>
#include <string_view>

#include "netlib/auth/auth_scheme.h"
#include "netlib/auth/digest_auth.h"

namespace tarn {

struct HttpCredentials {
  std::string user;
  std::string password;

  bool IsEmpty() const { return user.empty() && password.empty(); }
  bool operator==(const HttpCredentials&) const = default;
};

struct HttpLogin {
  AuthScheme scheme = AuthScheme::kBasic;
  HttpCredentials credentials;
  std::string authorization;  // the header's value
  std::string challenge;      // the last one of NTLM or Negotiate
  DigestAuth digest;
  int round = 0;                   // how many challenges were answered
  bool answers_challenge = false;  // the last token; the others' first one is all that some servers want
  bool holds_connection = false;   // which is logged in now, and needs to hear nothing more
  bool is_outdated = false;        // the application has changed it since

  // The application gives the header's value itself.
  bool IsApplications() const { return scheme == AuthScheme::kProprietary || scheme == AuthScheme::kOAuth; }
  // The connection is logged in, not the request.
  bool IsConnections() const { return scheme == AuthScheme::kNtlm || scheme == AuthScheme::kNegotiate; }
  // A token serves one request, unless it has logged in the connection.
  bool IsUsedUp() const {
    return IsConnections() && !holds_connection && (is_outdated || round > 0 || !challenge.empty());
  }
  bool AnswersChallenges() const { return scheme == AuthScheme::kDigest || IsConnections(); }

  void TakeChallenge(std::string_view header_value);
  void ForgetChallenges(bool with_digest);
};

}  // namespace tarn
