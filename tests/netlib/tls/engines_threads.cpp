#include <atomic>
#include <thread>

#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

// The first connections of the process make what all share: the key of tickets, tables, curves.
TEST_CASE("eight threads have engines of their own, with a certificate and sessions in common") {
  (void)Identity("ECDSA_P256"), (void)IssuerText();  // the test's own, made once
  const auto sessions = std::make_shared<SessionCache>();
  std::atomic<int> up = 0, resumed = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&, i] {
      TlsSessionEntry session;
      for (int round = 0; round < 4; ++round) {
        Pair pair;
        pair.SetVersion(i % 2 == 0 ? TlsProtocolMask::kTls13 : TlsProtocolMask::kTls12);
        pair.server.engine.session_cache = sessions;
        pair.client.engine.session = session;
        pair.Connect();
        up += pair.Talk();
        resumed += pair.client.certificates_seen == 0;
        session = pair.client.engine.session;
      }
    });
  for (std::thread& thread : threads) thread.join();
  CHECK(up == 8 * 4);
  CHECK(resumed == 8 * 3);
  CHECK(sessions->Count() == 4);
}
