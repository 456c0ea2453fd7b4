// What the two ways to get tokens for "NTLM" and "Negotiate" have in common: NtlmAuth, which makes them itself, and
// SspiAuth, which asks the platform.
//
//   if (int error = engine.SetCredentials("NTLM", "DOMAIN\\ann", password)) return error;       // ErrorText says why
//   if (int error = engine.GetToken({.scheme = "NTLM", .target = host}, token)) return error;
//   … the server answers with a challenge …
//   if (int error = engine.GetToken({.scheme = "NTLM", .target = host, .input = challenge}, token)) return error;
//
// One thread at a time.
#pragma once

#include <string>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/text/string.h"
#include "platform/security/packages.h"

namespace tarn {

struct TokenRequest {
  std::string scheme;
  std::string target;                // the server, as a host or "HTTP/host"
  ByteView input = {};               // what the server said last; empty: a new exchange begins
  bool extended_protection = false;  // the login is tied to the TLS connection beneath, if there is one
  std::string channel_binding = {};  // what names that connection (RFC 5929)
};

class TokenEngine {
 public:
  virtual ~TokenEngine() = default;

  // The user may be "DOMAIN\name". kConversionFailed for a text that is not UTF-8.
  [[nodiscard]] virtual int SetCredentials(const std::string& scheme, const std::string& user,
                                           const std::string& password);

  // The token is replaced, unless the engine has nothing to say.
  [[nodiscard]] int GetToken(const TokenRequest& request, ByteString& token);

  const std::string& ErrorText() const { return error_text_; }
  // The exchange so far, readable, always without the password.
  const std::string& LogText() const { return log_; }
  // Whether the log also keeps quiet about what a password could be guessed from, and a login repeated with.
  void MaskSecrets(bool on) { masks_secrets_ = on; }

 protected:
  virtual std::string LogHeading(const TokenRequest& request) const = 0;
  virtual const char* LogEnding() const = 0;
  virtual int Begin(const TokenRequest& request, ByteString& token) = 0;
  virtual int Continue(const TokenRequest& request, ByteString& token) = 0;

  int SetError(int code, std::string text);

  platform::SecurityIdentity identity_;

 private:
  std::string error_text_;
  std::string log_;
  bool masks_secrets_ = true;
};

}  // namespace tarn
