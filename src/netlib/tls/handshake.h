// What the engine calls of the handshake, without knowing its folder, which stands above.
#pragma once

#include "netlib/base/bytes/byte_view.h"

namespace tarn::tls {

class TlsEngine;

// Begins a client's handshake, also one that takes the place of the last.
[[nodiscard]] int SendClientHello(TlsEngine& engine);

// The contents of one handshake record, which the gate has let pass: whole messages, or parts of them.
[[nodiscard]] int OnHandshakeRecord(TlsEngine& engine, ByteView content);

// Says that this side goes on with a new key, and does. TLS 1.3, once the connection is up.
[[nodiscard]] int SendKeyUpdate(TlsEngine& engine);

// Makes the key of this process's tickets, once; a server can't start without.
[[nodiscard]] int PrepareTicketKey();

}  // namespace tarn::tls
