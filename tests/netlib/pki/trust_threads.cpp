/*
 * Eight threads build the same chain side by side, half of them trusting its root and half not, so
 * a race in what the process sets up at first use, or a mix-up between threads, shows in the two
 * counts.
 */
#include <doctest/doctest.h>

#include <thread>

#include "forge.h"
#include "netlib/asn1/pem.h"
#include "netlib/pki/trust/chain.h"

using namespace tarn;
using namespace tarn::pki;

TEST_CASE("eight threads check chains at once, the first ones of the process") {
  platform::TempFolder machine;
  Forge forge;
  const X509Certificate root = forge.Issuer("CN=Root", "CN=Root"),
                        middle = forge.Issuer("CN=Middle", "CN=Root"),
                        host = forge.Make("CN=host", "CN=Middle", {});
  String pem;
  REQUIRE(PemEncode(root.der, PemLabel::kCertificate, pem) == 0);
  std::atomic<int> trusted = 0, untrusted = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&, i] {
      CertRefList list;
      list.entries.emplace_back(host);
      for (int round = 0; round < 5; ++round) {
        TrustPath path;
        String text;
        // Even threads trust the root and odd ones trust nothing: 4 threads with 5 rounds make 20
        // of each.
        const ChainSources sources = {.sent = {middle.der}, .trusted_files = i % 2 == 0 ? pem.View() : ""};
        // A failed call ends its thread early, which leaves a count below 20.
        if (WinCertBuildChain(list, sources, 0, path, text) != 0) return;
        ++(path.status == 0 ? trusted : untrusted);
      }
    });
  for (std::thread& thread : threads) thread.join();
  CHECK(trusted == 20);
  CHECK(untrusted == 20);
}
