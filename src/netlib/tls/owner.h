// What a TLS engine asks and tells the socket, or whoever else owns it.
//
// Inside each of these calls the owner may use the engine again: send, close, or give it up with Abandon. It must not
// destroy it before the engine's own function, in which the call came, has returned.
#pragma once

#include <cstddef>
#include <cstdint>

#include "netlib/sockets/tcp/hooks.h"

namespace tarn::pki {
class CertificateOwnerBase;
}

namespace tarn::tls {

class TlsOwner {
 public:
  virtual ~TlsOwner() = default;

  // Sends bytes on the connection. 0 when all were taken, SocketError::kWouldBlock when only `taken` were, or why the
  // connection fails. What wasn't taken waits in the engine: the owner calls Flush once it can send again.
  virtual int SendTlsBytes(ByteView bytes, size_t* taken) = 0;

  // Data from the peer, which nobody else can have sent or read. The bytes stay until the call returns.
  virtual void OnTlsPlaintext(ByteView data) = 0;

  // The connection is up: data may be sent. Once for each connection, whatever is negotiated anew later.
  virtual void OnTlsHandshakeDone() = 0;

  // Data may be sent again, after a renegotiation during which Send answered SocketError::kWouldBlock.
  virtual void OnTlsReadyToSend() {}

  // The status is "OK", or what is wrong with the certificate. `accept` says what its check came to; the last word is the
  // owner's.
  virtual void OnTlsPeerCertificate(pki::CertificateOwnerBase& /*peer*/, const char* /*status*/,
                                    bool* /*accept*/) {}

  // True when the request was changed.
  virtual bool OnTlsConnectionRequest(SecureConnectionRequest& /*request*/) { return false; }

  virtual void OnTlsStatus(const char* /*text*/) {}  // progress, for logs

  // An error, which need not end the connection. The one that does also goes to SetTlsError.
  virtual void OnTlsError(int /*code*/, const char* /*text*/) {}
  virtual void SetTlsError(int /*code*/, const char* /*text*/) {}

  // Milliseconds since 1970, UTC: the engine's only clock.
  virtual int64_t Now();
};

}  // namespace tarn::tls
