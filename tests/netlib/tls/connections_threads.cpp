/*
 * Eight threads each run a server and three clients in turn, even ones with the internal security
 * API off and odd ones with it on; only the atomic counter is written by all.
 */
#include <atomic>
#include <thread>

#include "connections.h"

using namespace tarn;
using namespace tarn::tls;

TEST_CASE("eight threads have protected connections of their own, the first ones of the process") {
  (void)OwnCertificate();
  (void)IssuerText();
  std::atomic<int> answers = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&, i] {
      const bool on_platform = i % 2 == 0;
      Server server(on_platform, "SSLEnabledProtocols=0xC00");
      for (int round = 0; round < 3; ++round) {
        Client client(on_platform);
        if (client.ConnectTo(server.GetLocalPort()) != 0) return;
        RunBoth(client, server, [&] { return client.IsConnected(); });
        if (client.Send(BytesOf("x")) != 0) return;
        RunBoth(client, server, [&] { return client.pieces == "x|"; });
        ++answers;
      }
    });
  for (std::thread& thread : threads) thread.join();
  // Eight threads times three rounds; a failed connect or send leaves its thread early and lowers
  // the sum.
  CHECK(answers == 24);
}
