// How servers and proxies are told who asks, and that nobody else learns it.

#include <doctest/doctest.h>

#include "netlib/base/encoding/base64.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/http/scripted_server.h"
#include "netlib/kerberos/http_kerberos_client.h"
#include "netlib/kerberos/krb5_kdc.h"

using namespace tarn;
using test::ScriptedServer;

namespace {

struct LoggedClient : HttpClient {
  void Log(int, const char* text, const char*) override { log.append(text).append("\n"); }
  void Set(const std::string& setting) {
    const char* result = nullptr;
    REQUIRE(ConfigText(setting.c_str(), &result) == 0);
  }

  std::string log;
};

const std::string kOk = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
const std::string kNtlmChallenge =
    "NTLM TlRMTVNTUAACAAAACAAIADAAAAABgoggAQIDBAUGBwgAAAAAAAAAABAAEAA4AAAAVwBPAFIASwACAAgAVwBPAFIASwAAAAAA";

std::string Challenge(const char* status, const char* name, const std::string& value) {
  return std::string("HTTP/1.1 ") + status + " Who?\r\n" + name + ": " + value +
         "\r\nContent-Length: 0\r\n\r\n";
}

// What stands behind the scheme's name in a request's line.
std::string LoginOf(const std::string& request, const std::string& name) {
  const size_t line = request.find("\r\n" + name + ": ");
  if (line == request.npos) return "";
  const std::string value =
      request.substr(line + name.size() + 4, request.find("\r\n", line + 2) - line - name.size() - 4);
  return value.substr(value.find(' ') + 1);
}

}  // namespace

TEST_CASE("the log of a login has no secret in it") {
  const std::string digest = "Digest realm=\"r\", nonce=\"n\", qop=\"auth\"";
  struct {
    std::string name;
    AuthScheme scheme;
    std::string challenge;
  } cases[] = {
      {"Basic", AuthScheme::kBasic, ""},
      {"Digest", AuthScheme::kDigest, digest},
      {"NTLM", AuthScheme::kNtlm, kNtlmChallenge},
      {"OAuth", AuthScheme::kOAuth, ""},
      {"None", AuthScheme::kNone, ""},
  };
  for (auto& c : cases) {
    for (const bool to_proxy : {false, true}) {
      if (to_proxy && (c.scheme == AuthScheme::kOAuth || c.scheme == AuthScheme::kNone)) continue;
      CAPTURE(c.name);
      CAPTURE(to_proxy);
      const char* header = to_proxy ? "Proxy-Authorization" : "Authorization";
      std::vector<ScriptedServer::Answer> answers;
      if (!c.challenge.empty())
        answers.push_back({to_proxy ? Challenge("407", "Proxy-Authenticate", c.challenge)
                                    : Challenge("401", "WWW-Authenticate", c.challenge)});
      answers.push_back({kOk});
      ScriptedServer server(answers);
      LoggedClient client;
      for (const char* setting : {"Loglevel=3", "UseSystemSSPI=False", "KeepAlive=True", "RecordToString=on"})
        client.Set(setting);
      if (to_proxy) {
        client.Set("ProxyAuthScheme=" + std::to_string(static_cast<int>(c.scheme)));
        client.Set("ProxyServer=127.0.0.1");
        client.Set("ProxyPort=" + std::to_string(server.Port()));
        client.Set("ProxyUser=ann");
        client.Set("ProxyPassword=secret");
      } else {
        client.SetAuthScheme(c.scheme);
        client.SetUser("ann"), client.SetPassword("secret");
        if (c.scheme == AuthScheme::kOAuth) client.SetAuthorization("Bearer secret");
        if (c.scheme == AuthScheme::kNone) client.Set("OtherHeaders=authorization: Other secret");
      }
      CHECK(client.SetRequestUrlAndGet("http://ann:secret@127.0.0.1:" + std::to_string(server.Port())) == 0);
      const char* record = nullptr;
      REQUIRE(client.ConfigText("RecordToString", &record) == 0);
      CHECK(std::string(record).find("GET ") != std::string::npos);
      client.log.append(record).append(client.LastErrorText());
      CHECK(client.log.find("secret") == client.log.npos);
      REQUIRE(server.Requests().size() == answers.size());
      const std::string login =
          LoginOf(server.Requests().back(), c.scheme == AuthScheme::kNone ? "authorization" : header);
      REQUIRE_FALSE(login.empty());
      for (const std::string& request : server.Requests()) {
        const std::string sent = LoginOf(request, header);
        if (!sent.empty()) CHECK(client.log.find(sent) == client.log.npos);
      }
    }
  }
}

// As ann to the server, and as bob to the proxy.
static void LogInByNtlm(LoggedClient& client, const ScriptedServer& proxy) {
  for (const char* setting : {"UseSystemSSPI=False", "ProxyAuthScheme=4", "ProxyServer=127.0.0.1",
                              "ProxyUser=bob", "ProxyPassword=x"})
    client.Set(setting);
  client.Set("ProxyPort=" + std::to_string(proxy.Port()));
  client.SetAuthScheme(AuthScheme::kNtlm);
  client.SetUser("ann"), client.SetPassword("y");
}

TEST_CASE("a proxy and a server get each its own login, and a connection one alone") {
  const auto user_of = [](const std::string& request, const char* header) {
    String token{LoginOf(request, header)};
    REQUIRE(Base64Decode(token) == 0);
    std::string text(token.View());
    std::erase(text, 0);
    return text.find("ann") != text.npos ? "ann" : text.find("bob") != text.npos ? "bob" : "";
  };
  const ScriptedServer::Answer to_proxy{Challenge("407", "Proxy-Authenticate", kNtlmChallenge)};
  const ScriptedServer::Answer to_server{Challenge("401", "WWW-Authenticate", kNtlmChallenge)};
  // The connection stays; then it ends; then it forgets who is there.
  using Then = ScriptedServer::Then;
  ScriptedServer proxy({to_proxy,
                        to_server,
                        {kOk},
                        {kOk, Then::kCloses},
                        to_proxy,
                        to_server,
                        {kOk},
                        {to_server.bytes, Then::kCloses},
                        to_proxy,
                        to_server,
                        {kOk}});
  LoggedClient client;
  LogInByNtlm(client, proxy);
  REQUIRE(client.SetUrl("http://server/") == 0);
  for (int i = 0; i < 4; ++i) REQUIRE(client.DoRequest(HttpClient::kGet) == 0);
  const std::vector<std::string> requests = proxy.Requests();
  REQUIRE(requests.size() == 11);
  for (size_t kept : {3, 7}) CHECK(requests[kept].find("Authorization") == std::string::npos);
  for (size_t first : {0, 4, 8}) {
    CAPTURE(first);
    CHECK(user_of(requests[first], "Proxy-Authorization") == std::string());
    CHECK(user_of(requests[first], "Authorization") == std::string());
    CHECK(user_of(requests[first + 1], "Proxy-Authorization") == std::string("bob"));
    CHECK(user_of(requests[first + 2], "Authorization") == std::string("ann"));
  }
}

TEST_CASE("a login that never lasts ends the request") {
  std::vector<ScriptedServer::Answer> answers;
  for (int i = 0; i < 20; ++i) {
    answers.push_back({Challenge("407", "Proxy-Authenticate", kNtlmChallenge)});
    answers.push_back({Challenge("401", "WWW-Authenticate", kNtlmChallenge)});
    answers.push_back({Challenge("407", "Proxy-Authenticate", kNtlmChallenge)});
  }
  ScriptedServer proxy(answers);
  LoggedClient client;
  LogInByNtlm(client, proxy);
  CHECK(client.SetRequestUrlAndGet("http://server/") == HttpError::kProxyFailed);
  CHECK(proxy.Requests().size() < 10);
}

TEST_CASE("a login for each request also lasts through redirects") {
  const ScriptedServer::Answer who{Challenge("401", "WWW-Authenticate", kNtlmChallenge)};
  const ScriptedServer::Answer there{"HTTP/1.1 302 There\r\nLocation: /x/\r\nContent-Length: 0\r\n\r\n"};
  ScriptedServer server({who, there, who, who, there, who, who, {kOk}});
  LoggedClient client;
  for (const char* setting : {"UseSystemSSPI=False", "FollowRedirects=1", "AllowIdenticalRedirectURL=True"})
    client.Set(setting);
  client.SetAuthScheme(AuthScheme::kNtlm);
  client.SetUser("ann"), client.SetPassword("y");
  CHECK(client.SetRequestUrlAndGet(server.Url()) == 0);
  CHECK(server.Requests().size() == 8);
}

TEST_CASE("a KDC gives the ticket for a web server") {
  test::Krb5Kdc kdc;
  kdc.Admin("addprinc -pw secret ann\naddprinc -randkey HTTP/127.0.0.1");
  kdc.Start();
  ScriptedServer server({{kOk}, {kOk}});
  LoggedClient client;
  client.Set("UseInternalKerberos=1");
  client.Set("Loglevel=2");
  client.SetAuthScheme(AuthScheme::kNegotiate);
  client.SetUser("ann"), client.SetPassword("secret");
  const char* result = nullptr;
  REQUIRE(client.Kerberos().ConfigText(("Krb5Config=" + kdc.Path("krb5.conf")).c_str(), &result) == 0);
  client.Body().data = "a body";
  REQUIRE(client.SetRequestUrlAndPost(server.Url()) == 0);
  const std::string request = server.Requests()[0];
  CHECK(request.ends_with("a body"));  // at once: one answer is all that this takes
  const std::string token = LoginOf(request, "Authorization");
  CHECK(token.starts_with("YI"));
  CHECK(client.log.find(token) == client.log.npos);
  CHECK(client.log.find("[Kerberos]") != client.log.npos);
  client.SetPassword("wrong");
  CHECK(client.SetUrl(server.Url()) != 0);
}

TEST_CASE("no other server gets a token by what the application has") {
  test::Krb5Kdc kdc;
  kdc.Admin(
      "addprinc -pw secret ann\naddprinc -pw x bob\naddprinc -randkey HTTP/127.0.0.1\n"
      "addprinc -randkey HTTP/first\nktadd -norandkey -k " +
      kdc.Path("keytab") + " ann");
  kdc.Start();
  kdc.Run("kinit -k -t " + kdc.Path("keytab") + " ann");
  const auto redirect = [](const std::string& location) {
    return ScriptedServer::Answer{"HTTP/1.1 302 There\r\nLocation: " + location +
                                  "\r\nContent-Length: 0\r\n\r\n"};
  };
  for (const std::string& own :
       {"KerberosKeytabFile=" + kdc.Path("keytab"), "CredentialsCacheFile=" + kdc.Path("cache")}) {
    CAPTURE(own);
    ScriptedServer other({{kOk}, {kOk}, {kOk}});
    const std::string at_other = "@" + other.Url().substr(7);
    ScriptedServer server({redirect("/again"),
                           redirect("http://:x" + at_other),
                           redirect("http://ann" + at_other),
                           redirect("http://bob:x" + at_other),
                           {kOk}});
    LoggedClient client;
    for (const char* setting : {"UseInternalKerberos=1", "KerberosSPN=HTTP/first", "FollowRedirects=2"})
      client.Set(setting);
    client.SetAuthScheme(AuthScheme::kNegotiate);
    client.SetUser("ann");
    const char* result = nullptr;
    for (const std::string& setting : {"Krb5Config=" + kdc.Path("krb5.conf"), own})
      REQUIRE(client.Kerberos().ConfigText(setting.c_str(), &result) == 0);
    for (int i = 0; i < 4; ++i) CHECK(client.SetRequestUrlAndGet(server.Url()) == 0);
    const auto service_of = [](const std::string& request) {
      String token{LoginOf(request, "Authorization")};
      REQUIRE(Base64Decode(token) == 0);
      return token.View().find("first") != token.View().npos       ? "first"
             : token.View().find("127.0.0.1") != token.View().npos ? "other"
                                                                   : "";
    };
    REQUIRE(server.Requests().size() == 5);
    for (const std::string& request : server.Requests()) CHECK(service_of(request) == std::string("first"));
    REQUIRE(other.Requests().size() == 3);
    CHECK(service_of(other.Requests()[0]) == std::string());
    CHECK(service_of(other.Requests()[1]) == std::string());
    CHECK(service_of(other.Requests()[2]) == std::string("other"));  // which is bob's
  }
}
