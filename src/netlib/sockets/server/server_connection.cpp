#include "netlib/sockets/server/server_connection.h"

#include <algorithm>
#include <utility>

#include "netlib/sockets/server/tcp_server.h"

namespace tarn {

using platform::SocketError;

TcpServerConnection::TcpServerConnection(TcpServer& server) : server_(server) {}

TcpServerConnection::~TcpServerConnection() = default;

int TcpServerConnection::Attach(int id, uint32_t uid, SocketHandle socket) {
  id_ = id;
  uid_ = uid;
  TakeOver(socket);
  return AsyncSelect(SocketMessage::kConnection, SocketEvent::kRead | SocketEvent::kClose);
}

int TcpServerConnection::ConnectSocket(bool connect) {
  InUse in_use(*this);
  if (!connect) server_.ReleaseConnection(id_);
  return TcpClient::ConnectSocket(connect);
}

int TcpServerConnection::OnSocketMessage(uint32_t message, SocketHandle socket, uint32_t event_word) {
  InUse in_use(*this);
  return TcpClient::OnSocketMessage(message, socket, event_word);
}

void TcpServerConnection::OnWatchChanged() {
  server_.UpdateWatch(*this);
}

// While it waits for its own socket, the events of the others come too.
void TcpServerConnection::OnSocketReady(SocketHandle socket, unsigned ready) {
  server_.OnSocketReady(socket, ready);
}

int TcpServerConnection::OnDisconnected(int code) {
  InUse in_use(*this);
  if (code != 0) FormatNetworkError(code);
  std::string text = code == 0 ? "OK" : LastErrorText();
  record_.Close();
  int result = server_.OnConnectionDisconnected(*this, code, text.c_str());
  server_.ReleaseConnection(id_);
  return result;
}

int TcpServerConnection::OnDataIn(ByteView data, bool ends_line) {
  return record_length_ > 0 ? DeliverRecords(data) : server_.FireDataIn(id_, data, ends_line);
}

int TcpServerConnection::DeliverRecords(ByteView data) {
  partial_record_.append(data.begin(), data.end());
  auto length = static_cast<size_t>(record_length_);
  while (partial_record_.size() >= length) {
    std::string record = partial_record_.substr(0, length);
    partial_record_.erase(0, length);
    if (int result = OnRecordIn(BytesOf(record), true)) return result;
  }
  return 0;
}

int TcpServerConnection::OnRecordIn(ByteView record, bool ends_line) {
  return server_.FireDataIn(id_, record, ends_line);
}

int TcpServerConnection::OnError(int code, const char* text) {
  return server_.FireError(id_, code, text);
}

int TcpServerConnection::OnReadyToSend() {
  return IsSendingFile() ? 0 : server_.FireReadyToSend(id_);
}

std::unique_ptr<TransportSecurity> TcpServerConnection::MakeSecurity() {
  return server_.security_->Protect(*this);
}

// The server's, with what this connection has for itself.
TransportOptions TcpServerConnection::GetTransportOptions() {
  const TransportOptions options = server_.GetTransportOptions();
  return {.security = security_settings_,
          .transport = options.transport,
          .certificate = options.certificate,
          .authenticates_clients = options.authenticates_clients,
          .dh_group_bits = options.dh_group_bits,
          .connection_id = id_};
}

platform::CryptoHandle TcpServerConnection::GetCertificateContext() {
  return server_.GetCertificateContext();
}

void TcpServerConnection::OnTlsHandshakeDone() {
  TcpClient::OnTlsHandshakeDone();
  handshake_deadline_ = 0;
  if (!security_settings_.UsesInternalEngine())
    server_.security_settings_.negotiated = security_settings_.negotiated;
  server_.FireConnected(id_, 0, "OK");
  if (IsConnected()) OnReadyToSend();
}

void TcpServerConnection::OnTlsStatus(const char* text) {
  server_.FireSecurityStatus(id_, text);
}

void TcpServerConnection::OnTlsError(int code, const char* text) {
  server_.FireError(id_, code, text);
}

void TcpServerConnection::OnTlsPeerCertificate(const PeerCertificate& client, bool* accept) {
  server_.FireClientCertificate(id_, client, accept);
}

bool TcpServerConnection::OnTlsConnectionRequest(SecureConnectionRequest& request) {
  return server_.FireSecureConnectionRequest(id_, request);
}

void TcpServerConnection::OnTlsFailed(int, const char* text) {
  handshake_error_ = text;
  ConnectSocket(false);
}

void TcpServerConnection::SendFile(LocalFile file) {
  file_ = std::move(file);
  file_sent_ = file_.SeekCurrent(0);
  piece_.clear();
  piece_sent_ = 0;
  server_.sends_files_ = true;
}

int TcpServerConnection::SendFilePiece() {
  constexpr int kPieceSize = 4096;
  if (!IsSendingFile()) return 0;
  if (piece_sent_ == static_cast<int>(piece_.size())) {
    // A file that shrinks meanwhile ends early.
    int64_t left = file_.Length() - file_sent_;
    int read = 0;
    piece_.resize(static_cast<size_t>(std::clamp<int64_t>(left, 0, kPieceSize)));
    piece_sent_ = 0;
    if (!piece_.empty())
      if (int error = file_.ReadSome(piece_.data(), static_cast<int>(piece_.size()), &read))
        return EndFile(error, "Error reading/sending file data.");
    piece_.resize(static_cast<size_t>(read));
    if (piece_.empty()) return EndFile(0, "");
  }
  ByteView rest = BytesOf(piece_).subspan(static_cast<size_t>(piece_sent_));
  int error = Send(rest);
  piece_sent_ += BytesSent();
  file_sent_ += BytesSent();
  if (error == 0 || error == SocketError::kWouldBlock) return error;
  return EndFile(error, "Error reading/sending file data.");
}

int TcpServerConnection::SendFileLoop() {
  int result = 0;
  while (result == 0 && IsSendingFile() && GetTimeout() <= 0) result = SendFilePiece();
  return result;
}

int TcpServerConnection::EndFile(int code, const char* text) {
  file_.Close();
  if (code != 0) OnError(code, ("[" + std::to_string(id_) + "] " + text).c_str());
  OnReadyToSend();
  return code;
}

}  // namespace tarn
