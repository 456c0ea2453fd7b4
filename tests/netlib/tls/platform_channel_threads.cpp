/*
 * Connects many pairs at once on credentials that the threads share, and counts the connections
 * that carry data.
 */
#include <thread>

#include "netlib/tls/channel/platform_channel.h"
#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

TEST_CASE("eight threads have secure channels, with a server's credentials and a session in common") {
  std::shared_ptr<const SspiCredential> of_server, of_client;
  std::string text = IssuerText();
  TlsSettings settings;
  // Made before a thread starts, as is the issuer's text above, because Identity fills its map
  // without a lock.
  settings.own_certificate = Identity("ECDSA_P256");
  REQUIRE(AcquirePlatformCredentials(true, settings, {}, &of_server, &text) == 0);
  std::atomic<int> up = 0;
  const auto connect = [&] {
    PairOf<PlatformChannel, PlatformChannel> pair;
    pair.server.engine.credentials = of_server;
    pair.client.engine.credentials = of_client;
    pair.Connect();
    if (pair.Talk()) ++up;
    return pair.client.engine.credentials;
  };
  for (int turn = 0; turn < 2; ++turn) {  // the first ones of the process, then with a session
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&] {
        for (int round = 0; round < 3; ++round) connect();
      });
    for (std::thread& thread : threads) thread.join();
    // Written after the threads are joined, since they read it; the second turn starts with these
    // credentials.
    of_client = connect();
  }
  // 2 * (24 + 1) = 50 connections.
  CHECK(up == 2 * (8 * 3 + 1));
}
