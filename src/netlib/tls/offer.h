// What the last ClientHello offered. A client notes it while it writes the hello, a server while it reads one; whatever is
// chosen later has to be in here.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "netlib/pubkey/dh/dh_key.h"
#include "netlib/tls/session.h"

namespace tarn::tls {

struct TlsOffer {
  int version = 0;  // the hello's own field, which an RSA pre-master secret repeats
  std::vector<uint16_t> versions, suites, groups, signature_schemes;
  std::vector<uint16_t> extensions;  // types
  std::vector<std::string> alpn;
  String session_id;

  // A client's: on what it accepts a server, the session that the hello offers to resume, and the key pairs of its shares.
  std::string terms;
  std::optional<TlsSessionEntry> session;
  std::vector<pubkey::DhKey> key_shares;
};

// Whether one of its lists has a number.
inline bool Contains(const std::vector<uint16_t>& numbers, int number) {
  return std::ranges::find(numbers, number) != numbers.end();
}

}  // namespace tarn::tls
