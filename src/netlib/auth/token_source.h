// Answers a server or proxy that wants the scheme "NTLM" or "Negotiate". One for each connection.
#pragma once

#include <string>

namespace tarn {

class TokenSource {
 public:
  virtual ~TokenSource() = default;

  // Both return 0 or an error code.
  virtual int SetCredentials(const char* scheme, const char* user, const char* password) = 0;
  // The first token has an empty challenge.
  virtual int GetToken(const char* scheme, const char* target, const char* challenge, std::string* token) = 0;
  virtual const char* StatusText() = 0;
};

}  // namespace tarn
