// The result codes of logins through the platform's security packages.
#pragma once

namespace tarn {

struct AuthError {
  enum : int {
    kNoSecurityLibrary = 270,
    kNoCredentials = 880,
    kTokenRefused = 881,  // what the server sent
    kNoContext = 882,     // the login failed at its first step: a wrong password, an unknown service
    kTokenTooLong = 883,
  };
};

}  // namespace tarn
