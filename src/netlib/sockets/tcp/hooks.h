// Transport security on top of a connection's socket. Sockets know no more of it than this; `netlib/tls` has it.
//
// The data's way: what the socket receives goes into Receive, and comes out through the client's OnTlsPlaintext; what the
// application sends goes into Send, and comes out through the client's SendRecords. Whatever else there is to say comes
// through the client's other OnTls… functions. In each of them the application may end the connection, or begin another.
//
// A connection that fails is over: OnTlsFailed is called once, and nothing comes or goes after it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/sockets/transport_settings.h"
#include "platform/crypto/handles.h"

namespace tarn {

class TcpClient;

class TransportSecurity {
 public:
  virtual ~TransportSecurity() = default;

  // Whether a connection could begin with the settings as they are. 0, or a code and the client's last error.
  virtual int CheckSettings() = 0;

  // Begins on the connection that stands now. What was before is forgotten, but for the session that can be taken up again.
  virtual int Start() = 0;
  virtual void Receive(ByteView data) = 0;
  // `taken` bytes are on their way, or will be. SocketError::kWouldBlock when those are not all, kNotConnected outside of an
  // established connection.
  virtual int Send(ByteView data, size_t* taken) = 0;
  virtual void Flush() = 0;  // once the socket can send again
  virtual bool HasOutput() const = 0;

  // Tells the other side that nothing follows. For whoever is about to close the connection.
  virtual void SendCloseNotify() = 0;
  // Goes on in plain text, which the client then sends by itself once HasOutput is false. What comes still goes through
  // Receive: it is protected until the other side stops, too.
  virtual void Stop() = 0;
  virtual void Abandon() = 0;  // the connection is gone, or nobody cares any more

  // A handshake runs, for which the socket has to be read whatever the application wants.
  virtual bool IsNegotiating() const = 0;
  // The first handshake has succeeded, and data travel protected.
  virtual bool IsEstablished() const = 0;
  // The protocol that both sides agreed on (ALPN, RFC 7301), such as "h2"; empty without one.
  virtual std::string_view AlpnProtocol() const = 0;
  // What ties a login to this connection: "tls-server-end-point:" and the hash of the server's certificate (RFC 5929, 4).
  // Empty unless IsEstablished.
  virtual std::string ChannelBinding() const = 0;
  // The other side has said that nothing follows. When a connection ends without it, somebody on the way may have cut the
  // data. Known until the next Start.
  virtual bool IsEndSigned() const = 0;

  virtual void SetCipherSuites(std::string_view names) = 0;  // of a server, before its client's hello
  virtual void CopySessionFrom(const TransportSecurity& other) = 0;
  // The own certificate with its key, as the platform's functions take it; 0 without one.
  virtual platform::CryptoHandle CertificateContext() = 0;
};

// All that it asks of the side that it serves.
struct TransportOptions {
  SecuritySettings& security;  // which also get what was negotiated
  const TransportSettings& transport;
  const CertificateChoice& certificate;
  std::string server_name = {};            // a client's
  std::string alpn_protocols = {};         // likewise, with "," between them
  std::string accepted_certificate = {};   // of a server, as PEM: trusted whatever is wrong with it
  bool accepts_by_default = false;         // any server, unless the application says otherwise
  bool parses_server_certificate = false;  // shows it before the handshake is done
  bool authenticates_clients = false;
  unsigned dh_group_bits = 0;
  int connection_id = 0;  // of a server's
};

struct PeerCertificate {
  ByteView encoded;
  const char* subject;
  const char* issuer;
  const char* status;  // "OK", or what is wrong with it
};

// A server may take another certificate for a client, by what that has offered.
struct SecureConnectionRequest {
  std::string suites, signature_schemes;  // with "," between them
  CertificateChoice certificate;          // the one in use; another one written over it is loaded
};

// What a server's connections share: its certificate, and the sessions that clients can take up again.
class ServerSecurity {
 public:
  virtual ~ServerSecurity() = default;
  virtual std::unique_ptr<TransportSecurity> Protect(TcpClient& connection) = 0;
  virtual platform::CryptoHandle CertificateContext() = 0;
};

// Defined in `netlib/tls`.
std::unique_ptr<TransportSecurity> MakeTransportSecurity(TcpClient& client);
// These two answer 0, or a code and the component's last error.
[[nodiscard]] int MakeServerSecurity(ComponentBase& server, const TransportOptions& options,
                                     std::unique_ptr<ServerSecurity>* made);
[[nodiscard]] int ReadCertificate(ComponentBase& component, const CertificateChoice& choice,
                                  std::string* pem);

}  // namespace tarn
