// The tickets that this process gives to its clients of TLS 1.3. Nobody else reads them, and nothing is kept of them: what
// a session needs comes back inside. They are lost with the process.
#pragma once

#include "netlib/tls/record/direction.h"

namespace tarn::tls {

struct TlsTicketState {
  int suite = 0;
  TlsSecret secret;     // the resumption secret
  uint32_t issued = 0;  // in seconds, and only their lower half
};

constexpr uint32_t kTlsTicketLifetime = 604800;  // seconds, a week

// PrepareTicketKey (handshake.h) has to have succeeded in this process.
[[nodiscard]] int ProtectSessionTicket(const TlsTicketState& state, String& ticket);
// False for a ticket that was changed, or is somebody else's.
[[nodiscard]] bool OpenSessionTicket(ByteView ticket, TlsTicketState* state);

}  // namespace tarn::tls
