/*
 * Runs HttpFetchUrl against scripted local servers to check redirects, posting and the errors for
 * unusable URLs.
 */
#include "netlib/http/fetch_url.h"

#include <doctest/doctest.h>

#include "netlib/http/errors.h"
#include "netlib/http/scripted_server.h"

using namespace tarn;
using test::ScriptedServer;
using Then = ScriptedServer::Then;

TEST_CASE("what a certificate names is fetched, also from where that leads") {
  // Has to exist before the redirecting server, whose answer contains its URL.
  ScriptedServer there({{"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabc", Then::kCloses}});
  ScriptedServer server(
      {{"HTTP/1.1 302 Found\r\nLocation: " + there.Url("/list") + "\r\n\r\n", Then::kCloses}});
  String body;
  REQUIRE(HttpFetchUrl(server.Url("/a?b#c").c_str(), nullptr, {}, body) == 0);
  CHECK(body == "abc");
  // The query is sent but the fragment after # is not. The check stops before the port, which
  // differs from run to run.
  CHECK(server.Requests()[0].starts_with("GET /a?b HTTP/1.1\r\nHost: 127.0.0.1:"));
}

TEST_CASE("a question is posted with its type") {
  // With no Content-Length in the answer, the closing of the connection marks the body's end.
  ScriptedServer server({{"HTTP/1.1 200 OK\r\n\r\nx", Then::kCloses}});
  String body;
  REQUIRE(HttpFetchUrl(server.Url().c_str(), "text/x", BytesOf("a body"), body) == 0);
  // Searching for one continuous text also checks that the blank line and the body directly follow
  // the length, 6 for "a body".
  CHECK(server.Requests()[0].find("\r\nContent-Type: text/x\r\nContent-Length: 6\r\n\r\na body") !=
        std::string::npos);
}

TEST_CASE("other addresses fail like a server that isn't there") {
  // None of these needs a server, since the URL alone decides. The line break would otherwise put
  // a header of its own into the request, and 70000 exceeds the highest port, 65535.
  struct {
    const char* url;
    int error;
  } cases[] = {
      {"ldap://x/", HttpError::kBadScheme},
      {"http://", HttpError::kBadUrl},
      {"http://a\r\nX: y", HttpError::kBadUrl},
      {"http://127.0.0.1:70000/", HttpError::kBadUrl},
  };
  String body;
  for (auto& c : cases) {
    CAPTURE(c.url);
    CHECK(HttpFetchUrl(c.url, nullptr, {}, body) == c.error);
  }
}
