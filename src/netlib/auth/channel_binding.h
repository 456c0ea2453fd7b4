// What ties a login to the TLS connection that carries it, so that nobody in between can use it on another one.
#pragma once

#include <string>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

// "tls-server-end-point:" and the hash of the server's certificate (RFC 5929, 4.1), which is in DER. Both sides of the
// connection come to the same. The codes are those of the DER readers and the hashes.
[[nodiscard]] int TlsServerEndPointBinding(ByteView certificate, std::string* binding);

}  // namespace tarn
