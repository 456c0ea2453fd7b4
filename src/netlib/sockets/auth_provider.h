// A connection's logins with "NTLM" and "Negotiate", to proxies and servers alike: by the platform's packages or by the
// library's own NTLM, as the settings say. TokenSource tells how it is used.
#pragma once

#include <functional>
#include <string>

#include "netlib/auth/ntlm_auth.h"
#include "netlib/auth/sspi_auth.h"
#include "netlib/auth/token_source.h"

namespace tarn {

class ComponentBase;

struct LoginSettings {
  bool uses_platform = true;        // UseSystemSSPI
  bool extended_protection = true;  // a login also says on which TLS connection it was meant to be used
  bool uses_ntlm_v2 = false;
  bool masks_secrets = true;
  std::string channel_binding = {};  // of that connection, see TransportSecurity; empty without TLS
};

class AuthProvider : public TokenSource {
 public:
  // The settings are asked for at each call. What goes wrong becomes the owner's last error.
  AuthProvider(ComponentBase& owner, std::function<LoginSettings()> settings);

  int SetCredentials(const char* scheme, const char* user, const char* password) override;
  int GetToken(const char* scheme, const char* target, const char* challenge, std::string* token) override;
  const char* StatusText() override { return engine_->LogText().c_str(); }

 private:
  LoginSettings ChooseEngine();
  int Report(int error);

  ComponentBase& owner_;
  std::function<LoginSettings()> settings_;
  SspiAuth platform_;
  NtlmAuth own_;
  TokenEngine* engine_ = &platform_;  // of the last call
};

}  // namespace tarn
