// Connections share the key of tickets, the file of keys, and tables that are made at their first use.
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

TEST_CASE("the first connections of a process may be made by eight threads at once") {
  constexpr int kThreads = 8, kConnections = 3;
  // The process id keeps test runs that happen at the same time out of each other's file.
  const std::string keys = std::filesystem::temp_directory_path() / ("tls_keys_" + std::to_string(getpid()));
  std::vector<std::unique_ptr<Pair>> pairs;
  for (int i = 0; i < kThreads; ++i) {
    pairs.push_back(std::make_unique<Pair>());
    // Each thread has a certificate's holder of its own.
    auto own = std::make_shared<pki::CertificateOwnerBase>();
    own->CopySelection(*Identity("ECDSA_P256"));
    pairs.back()->server.engine.settings.own_certificate = own;
    pairs.back()->client.engine.settings.key_log_file = keys;
  }
  // Each thread counts in an element of its own, so no lock is needed; the checks wait until all
  // threads have been joined.
  std::vector<int> successes(kThreads);
  std::vector<std::thread> threads;
  for (size_t i = 0; i < kThreads; ++i)
    threads.emplace_back([&, i] {
      for (int connection = 0; connection < kConnections; ++connection) {
        Pair next;
        // Thread i touches only pairs[i], which never connects itself: it holds the settings, and
        // the client's session between one connection and the next.
        next.client.engine.CopySettingsFrom(pairs[i]->client.engine);
        next.server.engine.CopySettingsFrom(pairs[i]->server.engine);
        next.Connect();
        if (next.Talk()) ++successes[i];
        pairs[i]->client.engine.session = next.client.engine.session;  // resumed from the second one on
      }
    });
  for (std::thread& thread : threads) thread.join();
  for (int count : successes) CHECK(count == kConnections);

  using std::filesystem::perms;
  CHECK((std::filesystem::status(keys).permissions() & (perms::group_all | perms::others_all)) ==
        perms::none);
  std::ifstream file(keys);
  int lines = 0;
  // A line without a space would mean that threads had written into each other's lines.
  for (std::string line; std::getline(file, line); ++lines) CHECK(line.find(' ') != line.npos);
  // A TLS 1.3 connection writes five secrets, whether resumed or not: 8 * 3 * 5 = 120 lines.
  CHECK(lines == kThreads * kConnections * 5);
  std::filesystem::remove(keys);
}
