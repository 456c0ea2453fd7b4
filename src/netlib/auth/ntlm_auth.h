// The library's own client of NTLM (MS-NLMP): it asks with a NEGOTIATE message and answers the server's challenge. It signs
// and seals nothing, and plays no server. TokenEngine says how it is used.
#pragma once

#include "netlib/auth/ntlm_messages.h"
#include "netlib/auth/ntlm_responses.h"
#include "netlib/auth/token_engine.h"

namespace tarn {

class NtlmAuth : public TokenEngine {
 public:
  // Current servers refuse version 1, which old ones want.
  void UseVersion2(bool on) { uses_version_2_ = on; }

 private:
  std::string LogHeading(const TokenRequest& request) const override;
  const char* LogEnding() const override { return "Finished getting authentication token.\r\n"; }
  int Begin(const TokenRequest& request, ByteString& token) override;
  int Continue(const TokenRequest& request, ByteString& token) override;

  struct Login;
  int Respond(const Login& login, const NtlmChallenge& challenge, const std::string& channel_binding,
              NtlmResponses& responses);
  int RespondInVersion2(const Login& login, const NtlmChallenge& challenge, ByteView client_challenge,
                        const std::string& channel_binding, NtlmResponses& responses);
  int Refuse(const char* reason);
  template <typename Message>
  int Write(const Message& message, ByteString& token);

  uint32_t flags_ = 0;  // what this side has stated; 0 before the first message
  bool uses_version_2_ = false;
};

}  // namespace tarn
