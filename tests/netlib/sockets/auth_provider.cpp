/*
 * Tests that the token source of a client reads the client's settings at each call and reports
 * failures through the client's last error. One source is kept while UseSystemSSPI is switched, so
 * the same object first answers with the built-in NTLM and then with the system's packages.
 */
#include "netlib/sockets/auth_provider.h"

#include <doctest/doctest.h>

#include "netlib/base/errors.h"
#include "netlib/sockets/test_client.h"

using namespace tarn;

namespace {

// Makes the inherited Tokens accessible to the test.
struct LoginClient : test::TestClient {
  using TcpClient::Tokens;
};

constexpr char kNegotiate[] = "TlRMTVNTUAABAAAAB4IIogAAAAAAAAAAAAAAAAAAAAAAAAAAAAAADw==";

}  // namespace

TEST_CASE("a client's logins follow its settings as they are at each call") {
  LoginClient client;
  CHECK(client.Set("UseSystemSSPI") == "True");
  CHECK(client.Set("ExtendedProtection") == "True");
  client.Set("UseSystemSSPI=False");
  TokenSource& tokens = *client.Tokens();
  std::string token;
  REQUIRE(tokens.SetCredentials("NTLM", "ann", "secret") == 0);
  REQUIRE(tokens.GetToken("NTLM", "HTTP/web", "", &token) == 0);
  CHECK(token == kNegotiate);
  // The status text must mask the token's bytes.
  CHECK(std::string(tokens.StatusText()).find("Raw Data: ******") != std::string::npos);
  // The client's own first message comes back as if the server had sent it, which is the wrong
  // type for a reply.
  CHECK(tokens.GetToken("NTLM", "HTTP/web", kNegotiate, &token) == Error::kRefused);
  CHECK(client.LastErrorText() ==
        std::string("Could not process server's NTLM authentication token: invalid message type."));

  client.Set("UseSystemSSPI=True");
  REQUIRE(tokens.SetCredentials("No such package", "ann", "secret") != 0);
  CHECK(
      client.LastErrorText() ==
      std::string("Could not acquire security credentials (0x80090305): There is no such security package."));
}
