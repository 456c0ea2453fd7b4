#include <doctest/doctest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "netlib/sockets/peer.h"
#include "netlib/sockets/server/tcp_server.h"

using namespace tarn;
using test::Peer;

namespace {

struct EchoServer : TcpServer {
  int FireDataIn(int id, ByteView data, bool) override { return SendToConnection(id, data); }
  int FireDisconnected(int, int, const char*) override { return ++ended, 0; }
  int ended = 0;
};

}  // namespace

TEST_CASE("a thousand clients come and go while the server answers") {
  EchoServer server;
  const char* result;
  SUBCASE("by polling") {}
  SUBCASE("as messages") {
    REQUIRE(server.ConfigText("UseWindowsMessages=True", &result) == 0);
  }
  SUBCASE("from a pool of threads") {
    REQUIRE(server.ConfigText("UseIOCP=True", &result) == 0);
  }
  REQUIRE(server.SetLocalHost("127.0.0.1") == 0);
  REQUIRE(server.SetListening(true) == 0);
  int port = server.GetLocalPort();

  constexpr int kThreads = 4, kRounds = 25, kAtOnce = 10;
  std::atomic<int> running = kThreads;
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t)
    threads.emplace_back([&, t] {
      for (int round = 0; round < kRounds; ++round) {
        std::vector<Peer> peers;
        for (int i = 0; i < kAtOnce; ++i) {
          peers.push_back(Peer::ConnectTo(port));
          peers.back().Send(std::to_string(t * 1000 + i));
        }
        for (int i = 0; i < kAtOnce; ++i) CHECK(peers[i].Receive() == std::to_string(t * 1000 + i));
        if (round % 3 == 0)
          for (Peer& peer : peers) peer.Reset();
      }
      --running;
    });
  while (running > 0) server.DoEvents();
  for (std::thread& thread : threads) thread.join();
  test::RunUntil(server, [&] { return server.ConnectionCount() == 0; });
  CHECK(server.ended == kThreads * kRounds * kAtOnce);
}

TEST_CASE("another thread ends a wait") {
  EchoServer server;
  std::thread other([&] { server.Interrupt(); });
  while (server.WaitEvents(1)) {
  }
  other.join();
  CHECK(server.LastErrorText() == std::string("Interrupted."));
}
