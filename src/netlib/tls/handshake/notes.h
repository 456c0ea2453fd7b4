// What a running handshake remembers between its messages, beside what was offered and what the gate knows.
#pragma once

#include <string>
#include <vector>

#include "netlib/tls/record/direction.h"

namespace tarn::tls {

struct TlsHandshakeNotes {
  // The server's request for another hello.
  int retry_group = 0;  // whose share it wants; 0 when only the cookie was missing
  const TlsCipherSuite* retry_suite = nullptr;
  String cookie;

  TlsSecret pre_shared_key;  // that both sides use; empty without

  // A ticket that came during the handshake, up to TLS 1.2.
  String ticket;
  int64_t ticket_lifetime = 0;

  std::vector<uint16_t> peer_schemes;         // the signatures that the peer takes
  String certificate_context;                 // to be repeated by a client of TLS 1.3
  std::string own_signature, peer_signature;  // for the report at the end
};

}  // namespace tarn::tls
