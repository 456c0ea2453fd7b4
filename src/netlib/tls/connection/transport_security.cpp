#include "netlib/sockets/tcp/hooks.h"

namespace tarn {

// There is none yet: a connection that needs it fails.
std::unique_ptr<TransportSecurity> MakeTransportSecurity(TcpClient&) {
  return nullptr;
}

}  // namespace tarn
