// Tokens from the platform's security packages: "NTLM", "Negotiate" and "Kerberos". Without a user and a password they are
// for whoever is logged on. TokenEngine says how it is used.
#pragma once

#include "netlib/auth/token_engine.h"

namespace tarn {

class SspiAuth : public TokenEngine {
 public:
  ~SspiAuth() override;

  // Forgets the exchange so far. The platform looks at a password only when the first token is asked for.
  [[nodiscard]] int SetCredentials(const std::string& package, const std::string& user,
                                   const std::string& password) override;

  // Plays the server from the next credentials on.
  void ActAsServer(bool on) { is_server_ = on; }

 private:
  std::string LogHeading(const TokenRequest& request) const override;
  const char* LogEnding() const override {
    return "\r\nFinished getting authentication token (System SSPI).\r\n";
  }
  int Begin(const TokenRequest& request, ByteString& token) override;
  int Continue(const TokenRequest& request, ByteString& token) override;

  struct Failure {
    int code;
    const char* text;
  };
  int Step(const TokenRequest& request, const Failure& failure, platform::SecurityBuffers input,
           ByteString& token);
  int Fail(const Failure& failure, platform::SecurityStatus status);
  void Forget();

  platform::SecurityHandle credentials_, context_;
  bool is_server_ = false;
};

}  // namespace tarn
