/*
 * Connects once with TLS 1.2 and once with TLS 1.3, both writing to the same key file, and
 * rebuilds the expected lines from the secrets left in the engines. The file must match line by
 * line, so the order of the connections and of the secrets within each one counts.
 */
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "netlib/base/text/hex.h"
#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

TEST_CASE("the file of keys has a line for each secret, and only its owner may read it") {
  const std::string name = std::filesystem::temp_directory_path() / ("tls_keys_" + std::to_string(getpid()));
  std::vector<std::string> expected;
  for (uint32_t version : {TlsProtocolMask::kTls12, TlsProtocolMask::kTls13}) {
    Pair pair;
    pair.SetVersion(version);
    pair.client.engine.settings.key_log_file = name;
    pair.Connect();
    REQUIRE(pair.Talk());
    // The client writes the file but these secrets are the server's, so a match also shows that
    // both sides derived the same.
    const TlsConnectionState& state = pair.server.engine.current;
    const std::string random = " " + HexText(state.client_random) + " ";
    if (state.IsTls13()) {
      expected.push_back("CLIENT_HANDSHAKE_TRAFFIC_SECRET" + random +
                         HexText(state.handshake_traffic.client));
      expected.push_back("SERVER_HANDSHAKE_TRAFFIC_SECRET" + random +
                         HexText(state.handshake_traffic.server));
      expected.push_back("CLIENT_TRAFFIC_SECRET_0" + random + HexText(state.application_traffic.client));
      expected.push_back("SERVER_TRAFFIC_SECRET_0" + random + HexText(state.application_traffic.server));
      expected.push_back("EXPORTER_SECRET" + random + HexText(state.exporter_secret));
    } else {
      // TLS 1.2 has a single line, with the master secret that the session keeps.
      expected.push_back("CLIENT_RANDOM" + random + HexText(pair.client.engine.session.secret));
    }
  }

  using std::filesystem::perms;
  CHECK((std::filesystem::status(name).permissions() & (perms::group_all | perms::others_all)) ==
        perms::none);
  std::ifstream file(name);
  std::vector<std::string> lines;
  for (std::string line; std::getline(file, line);) lines.push_back(line);
  // One line from TLS 1.2 and five from TLS 1.3, six in all; the second connection must append and
  // not overwrite.
  CHECK(lines == expected);
  std::filesystem::remove(name);
}
