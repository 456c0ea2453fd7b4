// Transport security on top of a connection's socket. Sockets know no more of it than this; `netlib/tls` has it.
//
// The data's way: what the socket receives goes into Receive, and comes out through the client's OnTlsPlaintext; what the
// application sends goes into Send, and comes out through the client's SendRaw. Whatever else there is to say comes through
// the client's other OnTls… functions. In each of them the application may end the connection.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class TcpClient;

// Functions with a result return 0 or an error code.
class TransportSecurity {
 public:
  virtual ~TransportSecurity() = default;

  virtual int Start(bool as_client) = 0;
  virtual int StartHandshake() = 0;
  virtual int OnPeerClosed(int code, bool orderly) = 0;
  virtual int Receive(ByteView data) = 0;
  virtual int Send(ByteView data, int* accepted) = 0;
  virtual int Flush() = 0;  // sends what is ready and could not be sent before
  virtual int CopySessionFrom(TransportSecurity& other) = 0;

  // Whether a handshake has succeeded, and data travel protected.
  virtual bool IsEstablished() const = 0;
  // The protocol that both sides agreed on (ALPN, RFC 7301), such as "h2"; empty without one.
  virtual std::string_view AlpnProtocol() const = 0;
  // What ties a login to this connection: "tls-server-end-point:" and the hash of the server's certificate (RFC 5929, 4).
  // TlsServerEndPointBinding makes it. Empty before the handshake has ended.
  virtual std::string ChannelBinding() const = 0;
  // Whether the other side has said that nothing follows. Without that somebody on the way may have cut the data.
  virtual bool IsEndSigned() const = 0;
};

// Defined in `netlib/tls`.
std::unique_ptr<TransportSecurity> MakeTransportSecurity(TcpClient& client);

}  // namespace tarn
