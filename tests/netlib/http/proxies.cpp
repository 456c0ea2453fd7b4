// Which way a request takes, and who gets the proxy's password.

#include <doctest/doctest.h>

#include "netlib/http/http_client.h"
#include "netlib/http/scripted_server.h"
#include "platform/system/registry.h"

using namespace tarn;
using test::ScriptedServer;

namespace {

void Set(HttpClient& client, const std::string& setting) {
  const char* result = nullptr;
  REQUIRE(client.ConfigText(setting.c_str(), &result) == 0);
}

std::string Get(HttpClient& client, const char* setting) {
  const char* result = nullptr;
  REQUIRE(client.ConfigText(setting, &result) == 0);
  return result;
}

const std::string kOk = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";

}  // namespace

TEST_CASE("the proxy gets its password, and no server does") {
  ScriptedServer proxy({{kOk}}), server({{kOk}});
  HttpClient client;
  Set(client, "KeepAlive=True");
  Set(client, "ProxyServer=127.0.0.1");
  Set(client, "ProxyPort=" + std::to_string(proxy.Port()));
  Set(client, "ProxyUser=ann");
  Set(client, "ProxyPassword=secret");
  REQUIRE(client.SetRequestUrlAndGet("http://u:p@some.where:81/a?b") == 0);
  const std::string request = proxy.Requests()[0];
  CHECK(request.starts_with("GET http://some.where:81/a?b HTTP/1.1\r\nHost: some.where:81\r\n"));
  CHECK(request.find("\r\nProxy-Authorization: Basic YW5uOnNlY3JldA==\r\n") != request.npos);

  Set(client, "ProxyExceptionsList=127.*");
  REQUIRE(client.SetRequestUrlAndGet(server.Url("/a")) == 0);
  CHECK(server.Requests()[0].starts_with("GET /a HTTP/1.1\r\n"));
  CHECK(server.Requests()[0].find("Proxy-") == request.npos);
}

TEST_CASE("the system's settings choose the proxy by the URL") {
  constexpr std::u16string_view kKey =
      u"HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";
  struct {
    const char16_t* servers;
    const char* url;
    const char* proxy;  // and the firewall's type
  } cases[] = {
      {u"127.0.0.6:8080", "http://h", "127.0.0.6:8080 0"},
      {u"127.0.0.6", "https://h", "127.0.0.6:80 0"},
      {u"http=127.0.0.3:81;https=127.0.0.4:8443", "http://h", "127.0.0.3:81 0"},
      {u"http=127.0.0.3:81;https=127.0.0.4:8443", "https://h", "127.0.0.4:8443 0"},
      {u"http=[::1]:81;https=[::1]", "http://h", "[::1]:81 0"},
      {u"http=[::1]:81;https=[::1]", "https://h", "[::1]:80 0"},
      {u"http://127.0.0.3:81", "https://h", "127.0.0.3:81 0"},
      {u"https=127.0.0.4:8443", "http://h", ":80 0"},
      {u"socks=127.0.0.5:1081", "http://h", ":80 3"},
      {u"socks=127.0.0.5:1081;http=127.0.0.3:81", "http://h", "127.0.0.3:81 0"},
  };
  for (auto& c : cases) {
    CAPTURE(c.proxy);
    platform::TestRegistry registry;
    REQUIRE(platform::RegistryWrite(kKey, u"ProxyEnable", platform::RegistryNumber(1)) == 0);
    REQUIRE(platform::RegistryWrite(kKey, u"ProxyServer", platform::RegistryText(c.servers)) == 0);
    HttpClient client;
    REQUIRE(client.SetProxyAutoDetect(true) == 0);
    for (const char* url : {"http://before", "https://before", c.url}) REQUIRE(client.SetUrl(url) == 0);
    CHECK(Get(client, "ProxyServer") + ":" + Get(client, "ProxyPort") + " " + Get(client, "FirewallType") ==
          c.proxy);
  }
}
