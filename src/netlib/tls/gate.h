// Which record and which handshake message may come now. Nothing is parsed, stored or added to the transcript before the
// gate has let it pass, and no handler checks the order by itself: these tables do it alone.
//
//   if (TlsGateMessage(progress, type) == TlsGateAnswer::kRefuse) return engine.FailUnexpectedMessage(name);
//   … the handler, which fills in what it learned …
//   TlsGateMoveOn(progress, type);
#pragma once

#include <cstdint>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/tls/base/protocol.h"

namespace tarn::tls {

// What the running handshake has brought so far. The facts are the handlers' to fill in, when they learn them; `state`
// and `came` are the gate's.
struct TlsProgress {
  bool is_client = true;
  int state = TlsHandshakeState::kServerHello;
  uint32_t came = 0;      // a bit for each TlsMessageType below 32
  int last_message = -1;  // TlsMessageType, or kTlsChangeCipherSpec
  bool has_half_message = false;

  bool offers_tls13 = false;             // a client's hello does, or a server allows it
  bool is_tls13 = false;                 // it was chosen
  int key_exchange = 0;                  // TlsKeyExchangeKind of the suite that was chosen
  bool is_resumed = false;               // by a session, a ticket or a pre-shared key that this hello offered
  bool has_retried = false;              // a second hello was asked for
  bool has_certificate_request = false;  // went out, or came
  bool has_peer_certificate = false;     // came, and was accepted
  bool may_renegotiate = false;
  bool is_established = false;  // an earlier handshake of this connection has ended well

  bool Came(int message_type) const { return (came >> message_type & 1) != 0; }
};
constexpr int kTlsChangeCipherSpec = 256;  // beside the handshake's messages

enum class TlsGateAnswer {
  kTake,
  kIgnore,   // as if it had not come
  kDecline,  // it wants a renegotiation, which a warning turns down
  kRefuse,
};

struct TlsArrivedRecord {
  int type;           // TlsContentType; of a protected record of TLS 1.3 the inner one
  bool is_protected;  // it was, and opened
  ByteView content;
  bool had_protected_before;  // a record of this connection
};
TlsGateAnswer TlsGateRecord(const TlsProgress& progress, const TlsArrivedRecord& record);

// A ServerHello that asks for another hello counts as a HelloRetryRequest.
TlsGateAnswer TlsGateMessage(const TlsProgress& progress, int message_type);
// Whether nothing may follow a message in its record, since the keys change behind it. Of a hello that is known once the
// version is chosen.
bool TlsEndsRecord(const TlsProgress& progress, int message_type);

// After a message was handled: remembers it, and sets the next state.
void TlsGateMoveOn(TlsProgress& progress, int message_type);

}  // namespace tarn::tls
