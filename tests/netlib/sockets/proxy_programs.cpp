// Tunnels through proxies that nobody here wrote, to a server that speaks first.

#include <doctest/doctest.h>

#include <cstdlib>
#include <fstream>

#include "netlib/sockets/peer.h"
#include "netlib/sockets/program.h"
#include "netlib/sockets/test_client.h"

using namespace tarn;
using test::Peer;
using test::PeerListener;
using test::Program;
using test::RunUntil;
using test::TestClient;

namespace {

void CheckTunnel(int proxy_port, const char* firewall_type, const char* host) {
  PeerListener server;
  TestClient client;
  client.Set("FirewallHost=127.0.0.1");
  client.Set(("FirewallPort=" + std::to_string(proxy_port)).c_str());
  client.Set(firewall_type);
  client.Set("FirewallUser=ann");
  client.Set("FirewallPassword=secret");
  REQUIRE(client.ConnectTo(server.Port(), host) == 0);
  RunUntil(client, [&] { return client.IsConnected(); });
  Peer peer = server.Accept();
  peer.Send("hello");
  RunUntil(client, [&] { return client.received == "hello|"; });
  REQUIRE(client.Send(BytesOf("thanks")) == 0);
  CHECK(peer.Receive() == "thanks");
  peer.Close();
  RunUntil(client, [&] { return !client.IsOpen(); });
  CHECK(client.log.ends_with("connected 0\nFirewall host disconnected. 0\ndisconnected 0\n"));

  client.Set("FirewallPassword=wrong");
  client.log.clear();
  REQUIRE(client.ConnectSocket(true) == 0);
  RunUntil(client, [&] { return client.log.find("connected 118") != std::string::npos; });
}

}  // namespace

TEST_CASE("tinyproxy, which wants a password") {
  char path[] = "/tmp/tunnel-test-XXXXXX";
  close(mkstemp(path));
  int port = PeerListener().Port();
  std::ofstream(path) << "Port " << port << "\nListen 127.0.0.1\nMaxClients 5\nBasicAuth ann secret\n";
  {
    Program proxy({"tinyproxy", "-d", "-c", path});
    proxy.AwaitPort(port);
    CheckTunnel(port, "FirewallType=1", "localhost");
  }
  unlink(path);
}

TEST_CASE("microsocks, which wants a password") {
  int port = PeerListener().Port();
  Program proxy({"microsocks", "-i", "127.0.0.1", "-p", std::to_string(port), "-u", "ann", "-P", "secret"});
  proxy.AwaitPort(port);
  CheckTunnel(port, "FirewallType=3", "*127.0.0.1");  // "localhost" may mean ::1 there
}
