// What a running handshake remembers between its messages, beside what was offered and what the gate knows.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "netlib/tls/keys/signatures.h"
#include "netlib/tls/record/direction.h"

namespace tarn::tls {

struct TlsHandshakeNotes {
  // The server's request for another hello.
  int retry_group = 0;  // whose share it wants; 0 when only the cookie was missing
  const TlsCipherSuite* retry_suite = nullptr;
  String cookie;

  TlsSecret shared_secret;   // TLS 1.3: of the key exchange
  TlsSecret pre_shared_key;  // that both sides use; empty without
  int identity = -1;         // which of the client's tickets it belongs to

  // A ticket that came during the handshake, up to TLS 1.2.
  String ticket;
  int64_t ticket_lifetime = 0;

  String certificate_context;               // to be repeated by a client of TLS 1.3
  std::vector<uint16_t> peer_schemes;       // the signatures that a server takes from its client
  std::vector<uint16_t> requested_schemes;  // that this server takes
  // With which the own certificate is proved; none when there is no certificate, or none that the peer takes.
  std::optional<TlsSignature> signature;
  // The client's secret didn't open. That is told only once the handshake has failed.
  bool has_replaced_secret = false;
  std::string own_signature_name, peer_signature_name;  // for the report at the end
};

}  // namespace tarn::tls
