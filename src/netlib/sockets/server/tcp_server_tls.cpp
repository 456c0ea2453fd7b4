// TcpServer: what is different for connections that are protected.

#include "netlib/sockets/server/tcp_server.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::SocketError;

// Made on first use; later calls hand out the same object, so a change through the reference is
// seen by the next GetTransportOptions.
TransportSettings& TcpServer::GetTransportSettings() {
  if (transport_settings_ == nullptr)
    transport_settings_ = std::make_unique<TransportSettings>(DefaultTransportSettings());
  return *transport_settings_;
}

// The first three members are references into this server, so the result must not outlive it, and
// what a handshake negotiates through it lands in security_settings_.
TransportOptions TcpServer::GetTransportOptions() {
  return {.security = security_settings_,
          .transport = GetTransportSettings(),
          .certificate = certificate_,
          .authenticates_clients = authenticates_clients_,
          .dh_group_bits = preferred_dh_group_bits_};
}

platform::CryptoHandle TcpServer::GetCertificateContext() {
  return security_ != nullptr ? security_->CertificateContext() : 0;
}

void TcpServer::StartTls(TcpServerConnection& connection) {
  const int id = connection.id_;
  connection.uses_tls_ = true;  // nothing leaves in the clear, whatever the events below do
  connection.security_settings_ = security_settings_;
  // The copy brings the server's settings along, but the connection must show only what its own
  // handshake agrees on.
  connection.security_settings_.negotiated = {};
  // The server's default wins when positive, else the connection's own timeout counts. Both are in
  // the connection's unit: 10 in seconds puts the deadline 10000 ms from now.
  const int limit = default_connection_timeout_ > 0 ? default_connection_timeout_ : connection.GetTimeout();
  if (limit > 0) {
    connection.handshake_deadline_ =
        platform::GetTickCount64() + static_cast<uint64_t>(connection.MillisecondsOf(limit));
    has_deadlines_ = true;
  }
  FireSecurityStatus(id, "Socket connection established.");
  FireSecurityStatus(id, "Waiting for SSL handshake.");
  // A handler of the two events above may have ended the connection, and then no handshake may
  // begin.
  if (!connection.connected_) return;
  connection.accept_data_ = true;
  if (connection.StartTls() == 0 || !connection.IsSecured()) return;
  // Kept on the connection because OnHandshakeEnded prefers this text to its general ones.
  connection.handshake_error_ = connection.LastErrorText();
  connection.ConnectSocket(false);
}

// The application learns of a connection that never came up as of one that failed.
int TcpServer::OnHandshakeEnded(TcpServerConnection& connection) {
  std::string reason = connection.handshake_error_;
  if (reason.empty())
    reason = connection.security_settings_.UsesInternalEngine()
                 ? "Remote host disconnected during SSL negotiation."
                 : "0xffffffff";  // no status
  // Tested last, so that a timeout replaces whichever reason was found above.
  if (connection.handshake_code_ == SocketResult::kWaitInterrupted) reason = "Timeout.";
  // Both are copied before FireError runs application code; nothing after it touches the
  // connection. FireConnected gets the handshake's own code, while FireError gets
  // kPeerLeftHandshake.
  const int id = connection.id_, code = connection.handshake_code_;
  const std::string text = "[cid " + std::to_string(id) + "] error during handshake[1]: " + reason;
  FireError(id, SocketResult::kPeerLeftHandshake, text.c_str());
  return FireConnected(id, code, text.c_str());
}

int TcpServer::DrainPendingOutput(TcpServerConnection& connection) {
  TcpServerConnection::InUse in_use(connection);
  if (!connection.was_established_) return 0;
  if (connection.FlushRecords() && connection.SendCloseNotify()) return 0;
  // With timeout 0 nobody waits here: linger_ makes the caller come back later, and without it the
  // remaining output is given up and 0 is returned.
  if (connection.GetTimeout() == 0)
    return linger_ ? SetError(SocketError::kWouldBlock,
                              "Operation would block. (To force disconnection, set Linger false).")
                   : 0;
  if (int error = connection.DrainRecords()) return error;
  // The close notify comes after the data and can get stuck itself, which takes a second drain.
  return connection.SendCloseNotify() ? 0 : connection.DrainRecords();
}

std::string TcpServer::GetConnectionCipherSuites(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->security_settings_.enabled_cipher_suites : "";
}

int TcpServer::SetConnectionCipherSuites(int id, std::string_view names) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return 0;
  connection->security_settings_.enabled_cipher_suites = names;
  if (connection->IsSecured()) connection->security_->SetCipherSuites(names);
  return 0;
}

}  // namespace tarn
