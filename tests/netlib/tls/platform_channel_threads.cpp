#include <thread>

#include "netlib/tls/channel/platform_channel.h"
#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

TEST_CASE("eight threads have secure channels of their own, and one session to take up") {
  const CertificatePtr identity = Identity("ECDSA_P256");
  const std::string issuer = IssuerText();
  std::shared_ptr<const SspiCredential> credentials;
  std::atomic<int> up = 0;
  const auto connect = [&] {
    PairOf<PlatformChannel, PlatformChannel> pair;
    pair.SetVersion(TlsProtocolMask::kTls12);
    pair.client.engine.credentials = credentials;
    pair.Connect();
    if (pair.Talk()) ++up;
    return pair.client.engine.credentials;
  };
  for (int turn = 0; turn < 2; ++turn) {  // the first ones of the process, then with shared credentials
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&] {
        for (int round = 0; round < 3; ++round) connect();
      });
    for (std::thread& thread : threads) thread.join();
    credentials = connect();
  }
  CHECK(up == 2 * (8 * 3 + 1));
}
