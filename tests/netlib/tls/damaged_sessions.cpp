// Good sessions in pieces of any size, and with bytes changed on the way.
#include <random>

#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

// Delivers what waits in pieces of that size at most, and changes bytes as a function says.
template <typename Change>
void PumpPieces(Pair& pair, size_t piece, Change change) {
  while (!pair.client.sent.empty() || !pair.server.sent.empty())
    for (Side* from : {&pair.client, &pair.server}) {
      Side& to = from == &pair.client ? pair.server : pair.client;
      std::string bytes = std::exchange(from->sent, {});
      change(bytes);
      for (size_t at = 0; at < bytes.size(); at += piece)
        (void)to.Receive(std::string_view(bytes).substr(at, piece));
    }
}

void Start(Pair& pair, const TestVersion& row) {
  pair.server.engine.settings.enabled_protocols = row.mask;
  pair.client.engine.settings.tls13_key_share_groups = "ecdhe_x25519";
  (void)pair.server.engine.Start();
  (void)pair.client.engine.Start();
}

}  // namespace

TEST_CASE("handshakes arrive in pieces of every size") {
  for (const TestVersion& row : kVersions)
    for (size_t piece : {1, 2, 3, 4, 5, 6, 9, 70, 1000}) {
      CAPTURE(row.version);
      CAPTURE(piece);
      Pair pair;
      Start(pair, row);
      PumpPieces(pair, piece, [](std::string&) {});
      CHECK(pair.Talk());
    }
}

TEST_CASE("a changed byte ends a connection, or changes nothing") {
  std::mt19937 random(1);
  for (const TestVersion& row : kVersions)
    for (int run = 0; run < 150; ++run) {
      CAPTURE(row.version);
      CAPTURE(run);
      Pair pair;
      Start(pair, row);
      size_t until = random() % 2500;
      PumpPieces(pair, SIZE_MAX, [&](std::string& bytes) {
        if (until < bytes.size()) bytes[until] = static_cast<char>(random());
        until -= bytes.size();
      });
      if (pair.client.error != 0 || pair.server.error != 0) {
        CHECK(!pair.Talk());
        CHECK(pair.client.received + pair.server.received == "");
      } else if (pair.client.times_done == 1 && pair.server.times_done == 1) {
        // A length that grew shows once more has come.
        CHECK((pair.Talk() || pair.client.error != 0 || pair.server.error != 0));
      }
    }
}
