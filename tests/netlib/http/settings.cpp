/*
 * Writes one setting into a fresh client as "name=value" and then asks for a setting by its bare
 * name, often a different one, which shows what a write changes beyond its own value. Since the
 * client is new for each row, the order of the rows doesn't matter.
 */
#include <doctest/doctest.h>

#include "netlib/base/errors.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"

using namespace tarn;

TEST_CASE("settings that do more than keep their value") {
  struct {
    const char* set;
    int result;
    const char* asked;
    const char* answer;  // null: it has none
  } cases[] = {
      {"HTTPVersion=3.0", HttpError::kBadVersion, "HTTPVersion", "3.0"},
      {"HTTPVersion=2.0", 0, "ALPNExtension", "h2"},
      {"LogLevel=2", 0, "Loglevel", "2"},
      {"MaxRedirectAttempts=0x10", 0, "MaxRedirectAttempts", "16"},
      {"Authorization=token", 0, "Authorization", "token"},
      {"KerberosToken=abc", 0, "Authorization", "Negotiate abc"},
      {"ProxyAuthScheme=4", 0, "KeepAlive", "True"},
      {"KerberosIncludePAC=True", 0, "UseInternalKerberos", "1"},
      {"KerberosToken=abc", 0, "KerberosToken", nullptr},
      {"StatusCode=200", Error::kRefused, "StatusCode", "0"},
  };
  for (auto& c : cases) {
    CAPTURE(c.set);
    HttpClient client;
    const char* answer = nullptr;
    CHECK(client.ConfigText(c.set, &answer) == c.result);
    // A null answer expects the read itself to be refused: KerberosToken can be set, but its value
    // turns up under Authorization.
    CHECK(client.ConfigText(c.asked, &answer) == (c.answer ? 0 : +Error::kRefused));
    if (c.answer) CHECK(answer == std::string(c.answer));
  }
}
