#include "netlib/sockets/tcp/tunnel.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

#include "netlib/sockets/peer.h"
#include "netlib/sockets/proxy/proxy_bypass.h"
#include "netlib/sockets/test_client.h"
#include "platform/system/registry.h"

using namespace tarn;
using namespace std::string_literals;
using test::Peer;
using test::PeerListener;
using test::RunUntil;
using test::TestClient;

namespace {

struct Exchange {
  std::string request;  // what the proxy gets, or how that begins
  std::string reply;
};

const std::string kGreeting = "220 ready\r\n";

// Plays the proxy. Each reply goes out in one piece, or in as many as it has bytes.
void Play(const std::vector<Exchange>& exchanges, bool in_bytes, const Peer& proxy, TestClient& client) {
  for (const Exchange& exchange : exchanges) {
    std::string request;
    RunUntil(client, [&] {
      if (proxy.HasData()) request += proxy.Receive();
      return request.size() >= exchange.request.size();
    });
    CHECK(request.substr(0, exchange.request.size()) == exchange.request);
    for (size_t i = 0; i < exchange.reply.size(); i += in_bytes ? 1 : exchange.reply.size()) {
      proxy.Send(exchange.reply.substr(i, in_bytes ? 1 : std::string::npos));
      client.WaitEvents(1000);
    }
  }
}

void SetUp(TestClient& client, int port, const std::vector<const char*>& settings) {
  client.Set("FirewallHost=127.0.0.1");
  client.Set(("FirewallPort=" + std::to_string(port)).c_str());
  for (const char* setting : settings) REQUIRE(client.Set(setting) == "");
  REQUIRE(client.SetEol("\r\n") == 0);
}

// Two tokens, the second made of the proxy's challenge.
struct ProxyTokens : TokenSource {
  int SetCredentials(const char*, const char* user, const char*) override { return *user ? 0 : 5; }
  int GetToken(const char* scheme, const char* host, const char* challenge, std::string* token) override {
    *token = std::string(scheme) + "/" + host + "/" + challenge;
    return 0;
  }
  const char* StatusText() override { return "tokens at hand"; }
};

struct ClientWithTokens : TestClient {
  std::unique_ptr<TokenSource> MakeTokens() override { return std::make_unique<ProxyTokens>(); }
};

}  // namespace

TEST_CASE("a tunnel opens however its proxy's answers are cut, and a server that speaks first is heard") {
  const std::string connect = "CONNECT mail.test:25 HTTP/1.0\r\n";
  const std::string digest = connect +
                             "Host: mail.test:25\r\nContent-Length: 0\r\n"
                             "Proxy-Connection: Keep-Alive\r\nPragma: no-cache\r\n";
  const std::string challenge =
      "HTTP/1.1 407 Who?\r\nProxy-Authenticate: Basic realm=\"r\"\r\nProxy-Authenticate: ";
  const std::string opened = "HTTP/1.0 200 Fine\r\nVia: x\r\n\r\n";
  struct {
    std::vector<const char*> settings;
    std::string host;
    std::vector<Exchange> exchanges;
  } cases[] = {
      {{"FirewallType=1"}, "mail.test", {{connect + "\r\n", opened}}},
      {{"FirewallType=1"}, "fe80::1", {{"CONNECT [fe80::1]:25 HTTP/1.0\r\n\r\n", "HTTP/1.0 200\n\n"}}},
      {{"FirewallType=1", "FirewallUser=ann", "UseIPv6=2"},  // which isn't the proxy's family
       "mail.test",
       {{connect + "Proxy-Authorization: Basic YW5uOg==\r\n\r\n", opened}}},
      {{"FirewallType=2", "FirewallUser=ann"},
       "127.0.0.2",
       {{"\x04\x01\x00\x19\x7F\x00\x00\x02"
         "ann\0"s,
         "\0\x5A\0\0\0\0\0\0"s}}},
      {{"FirewallType=10"},
       "mail.test",
       {{"\x04\x01\x00\x19\0\0\0\x01\0mail.test\0"s, "\0\x5A\0\0\0\0\0\0"s}}},
      {{"FirewallType=3", "FirewallUser=ann"},  // no password, so no login either
       "127.0.0.2",
       {{"\5\1\0"s, "\5\0"s}, {"\5\1\0\1\x7F\0\0\2\0\x19"s, "\5\0\0\1\0\0\0\0\0\0"s}}},
      {{"FirewallType=3", "FirewallUser=ann", "FirewallPassword=pw"},
       "*mail.test",
       {{"\5\2\0\2"s, "\5\2"s},
        {"\1\3ann\2pw"s, "\1\0"s},
        {"\5\1\0\3\x09mail.test\0\x19"s, "\5\0\0\3\4name\0\1"s}}},
      {{"FirewallType=3"},
       "*mail.test",
       {{"\5\1\0"s, "\5\0"s}, {"\5\1\0\3\x09mail.test\0\x19"s, "\5\0\0\4"s + std::string(18, '\1')}}},
      {{"FirewallType=6", "FirewallUser=ann"},
       "mail.test",
       {{digest + "\r\n", challenge + "Digest realm=\"r\", nonce=\"n\"\r\nContent-Length: 4\r\n\r\nbody"},
        {digest + "Proxy-Authorization: Digest username=\"ann\", realm=\"r\", nonce=\"n\", "
                  "uri=\"mail.test:25\", response=\"",
         opened}}},
      {{"FirewallType=6", "FirewallUser=ann", "FirewallTunnelDigestAuthURI=/x"},
       "mail.test",
       {{digest, challenge + "Digest nonce=\"n\"\r\nTransfer-Encoding: chunked\r\n\r\n"
                             "4\r\nbody\r\n1\r\n.\r\n0\r\n\r\n"},
        {digest + "Proxy-Authorization: Digest username=\"ann\", realm=\"\", nonce=\"n\", uri=\"/x\"",
         opened}}},
      {{"FirewallType=6"}, "mail.test", {{digest, opened}}},
      {{"FirewallType=4", "FirewallUser=ann"},
       "mail.test",
       {{connect + "Proxy-Authorization: NTLM NTLM/HTTP/127.0.0.1/\r\nProxy-Connection: Keep-Alive\r\n\r\n",
         challenge + "NTLM abc=\r\n\r\n"},
        {connect + "Proxy-Authorization: NTLM NTLM/HTTP/127.0.0.1/abc=\r\n", "HTTP/1.0 204 Fine\r\n\r\n"}}},
  };
  struct {
    bool in_bytes;
    const char* delivery;
  } ways[] = {{false, ""}, {true, ""}, {true, "UseWindowsMessages=True"}, {false, "UseIOCP=True"}};
  for (auto& way : ways) {
    for (auto& c : cases) {
      CAPTURE(way.in_bytes);
      CAPTURE(c.settings[0]);
      CAPTURE(c.host);
      PeerListener listener;
      ClientWithTokens client;
      SetUp(client, listener.Port(), c.settings);
      client.Set(way.delivery);
      REQUIRE(client.ConnectTo(25, c.host.c_str()) == 0);
      Peer proxy = listener.Accept();
      std::vector<Exchange> exchanges = c.exchanges;
      exchanges.back().reply += kGreeting;
      Play(exchanges, way.in_bytes, proxy, client);
      RunUntil(client, [&] { return client.received == "220 ready|"; });
      CHECK(client.log == "Firewall connection complete. 0\nconnected 0\n");
      REQUIRE(client.Send(BytesOf("HELO\r\n")) == 0);
      CHECK(proxy.Receive() == "HELO\r\n");
    }
  }
}

TEST_CASE("a proxy that doesn't open the tunnel") {
  struct {
    std::vector<const char*> settings;
    std::vector<std::string> replies;
    std::string text;
    bool stays_open = false;
  } cases[] = {
      {{"FirewallType=1"}, {"HTTP/1.0 403 No.\r\nA: b\r\n"}, "Firewall error. HTTP/1.0 403 No.", true},
      {{"FirewallType=1"}, {"no proxy at all"}, "Firewall error. no proxy at all.", true},
      {{"FirewallType=1"},
       {"HTTP/1.0 200 Fine\r\nA: " + std::string(70'000, 'b')},
       "firewall response too long"},
      {{"FirewallType=6"},
       {"HTTP/1.0 403 No way\r\n"},
       "Firewall error while attempting digest authentication. Expected 401 or 407 but got: 403 No way",
       true},
      {{"FirewallType=6", "FirewallUser=ann"},
       {"HTTP/1.0 407 Who?\r\nProxy-Authenticate: Digest nonce=\"n\"\r\n\r\n", "HTTP/1.0 204 What?\r\n"},
       "Firewall error after digest authentication. Expected a status code beginning with 2 but got: 204 "
       "What?",
       true},
      {{"FirewallType=6", "FirewallUser=ann"},
       {"HTTP/1.0 407 Who?\r\nProxy-Authenticate: Digest nonce=\"n\", qop=\"x\"\r\n\r\n"},
       "Digest authentication error: unknown qop value."},
      {{"FirewallType=4"}, {}, ""},  // nobody is logged on
      {{"FirewallType=2"}, {"\0\x5B\0\0\0\0\0\0"s}, "firewall request rejected or failed"},
      {{"FirewallType=10"}, {"\0\xFF\0\0\0\0\0\0"s}, "unknown firewall error: -1"},
      {{"FirewallType=3"}, {"\5\xFF"s}, "no acceptable firewall authentication methods"},
      {{"FirewallType=3"}, {"\5\0"s, "\5\5\0\1\0\0\0\0\0\0"s}, "connection refused"},
      {{"FirewallType=3", "FirewallUser=a", "FirewallPassword=b"},
       {"\5\2"s, "\1\7"s},
       "firewall authentication failed: 7"},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    PeerListener listener;
    TestClient client;
    SetUp(client, listener.Port(), c.settings);
    REQUIRE(client.ConnectTo(25, "127.0.0.2") == 0);
    Peer proxy = listener.Accept();
    for (const std::string& reply : c.replies) {
      RunUntil(client, [&] { return proxy.HasData(); });
      proxy.Receive();
      proxy.Send(reply);
    }
    RunUntil(client, [&] { return client.log.find("connected 118") != std::string::npos; });
    if (!c.text.empty()) CHECK(client.LastErrorText() == c.text);
    CHECK(client.IsOpen() == c.stays_open);
    CHECK(!client.IsConnected());
    if (c.stays_open) {  // but the proxy's page is no data, and the proxy gets none
      proxy.Send("<html>");
      client.WaitEvents(1000);
      CHECK(client.Send(BytesOf("secret")) == platform::SocketError::kNotConnected);
    }
    CHECK(client.received == "");
  }
}

TEST_CASE("a proxy that goes away in the middle") {
  PeerListener listener;
  TestClient client;
  SetUp(client, listener.Port(), {"FirewallType=3"});
  REQUIRE(client.ConnectTo(25, "127.0.0.2") == 0);
  {
    Peer proxy = listener.Accept();
    RunUntil(client, [&] { return proxy.HasData(); });
    proxy.Receive();
    proxy.Send("\5");
  }
  RunUntil(client, [&] { return !client.IsOpen(); });
  CHECK(client.log.ends_with("Firewall host disconnected. 0\ndisconnected 0\n"));
  CHECK(client.received == "");
}

TEST_CASE("records show no password") {
  struct {
    std::vector<const char*> settings;
    std::vector<Exchange> exchanges;
    const char* shown;
  } cases[] = {
      {{"FirewallType=1", "FirewallUser=ann", "FirewallPassword=secret"},
       {{"CONNECT", "HTTP/1.0 200 Fine\r\n\r\n"}},
       "Proxy-Authorization: **********"},
      {{"FirewallType=3", "FirewallUser=ann", "FirewallPassword=secret"},
       {{"\5", "\5\2"s}, {"\1", "\1\0"s}, {"\5", "\5\0\0\1\0\0\0\0\0\0"s}},
       "\\003ann\\006******\""},
  };
  for (auto& c : cases) {
    PeerListener listener;
    TestClient client;
    SetUp(client, listener.Port(), c.settings);
    client.Set("RecordToString=on");
    REQUIRE(client.ConnectTo(25, "127.0.0.2") == 0);
    Peer proxy = listener.Accept();
    Play(c.exchanges, false, proxy, client);
    RunUntil(client, [&] { return client.IsConnected(); });
    std::string record = client.Set("RecordToString");
    CHECK(record.find(c.shown) != record.npos);
    CHECK(record.find("secret") == record.npos);
  }
}

TEST_CASE("hosts that are reached without the proxy") {
  struct {
    const char* list;
    const char* host;
    int port;
    const char* scheme;
    bool matches;
  } cases[] = {
      {"*.lan; 10.1.*", "NAS.Lan", 0, "", true},
      {"*.lan; 10.1.*", "10.1.2.3", 0, "", true},
      {"*.lan; 10.1.*", "lan", 0, "", false},
      {"8080", "a", 8080, "", true},
      {"80.*", "a", 80, "", false},
      {"http://", "a", 0, "HTTP", true},
      {"http://", "a", 0, "https://", false},
      {"a.b.c", "a.b.c.d", 0, "", false},
      {"a.b.c", "a.b.c", 0, "", true},
      {"*", "a", 0, "", true},
      {"abc*", "abc", 0, "", false},
      {"*abc", "abc", 0, "", true},
      {"*.com", "a.com.com", 0, "", false},
      {"x", "", 0, "", true},
      {" ;; ", "", 0, "", false},
      {"a*c*e", "abcde", 0, "", true},
  };
  for (auto& c : cases) {
    CAPTURE(c.list);
    CAPTURE(c.host);
    CHECK(ProxyExceptionListMatches(c.list, c.host, c.port, c.scheme) == c.matches);
  }

  PeerListener proxy, server;
  TestClient client;
  SetUp(client, proxy.Port(), {"FirewallType=1", "ProxyExceptionsList=local*"});
  REQUIRE(client.ConnectTo(server.Port(), "localhost") == 0);
  Peer peer = server.Accept();
  RunUntil(client, [&] { return client.IsConnected(); });
  CHECK(client.Set("FirewallType") == "0");
}

TEST_CASE("the system's proxy") {
  constexpr std::u16string_view kKey =
      u"HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";
  struct {
    uint32_t is_on;
    const char16_t* servers;
    const char* type;
    const char* host;
    const char* port;
  } cases[] = {
      {1, u"http=127.0.0.3:80;https=127.0.0.4:8443", "1", "127.0.0.4", "8443"},
      {1, u"socks=127.0.0.5:1081", "3", "127.0.0.5", "1081"},
      {1, u"127.0.0.6:80", "0", "", "0"},
      {0, u"https=127.0.0.4:8443", "0", "", "0"},
  };
  for (auto& c : cases) {
    platform::TestRegistry registry;
    REQUIRE(platform::RegistryWrite(kKey, u"ProxyEnable", platform::RegistryNumber(c.is_on)) == 0);
    REQUIRE(platform::RegistryWrite(kKey, u"ProxyServer", platform::RegistryText(c.servers)) == 0);
    REQUIRE(platform::RegistryWrite(kKey, u"ProxyOverride", platform::RegistryText(u"*.lan")) == 0);
    TestClient client;
    client.Set("FirewallAutoDetect=True");
    CHECK(client.Set("FirewallType") == c.type);
    CHECK(client.Set("FirewallHost") == c.host);
    CHECK(client.Set("FirewallPort") == c.port);
    CHECK(client.Tunnel().IsBypassed("nas.lan", 80, ""));
    CHECK_FALSE(client.Tunnel().IsBypassed("nas.net", 80, ""));
  }
}
