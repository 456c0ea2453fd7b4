// TcpServer: what the application does with one of its connections.

#include "netlib/sockets/server/tcp_server.h"

namespace tarn {

namespace {

constexpr const char* kInvalidId = "Invalid ConnectionId";

}  // namespace

TcpServerConnection* TcpServer::FindConnection(int id) {
  return id >= 1 && id <= highest_id_ ? connections_[static_cast<size_t>(id) - 1].get() : nullptr;
}

int TcpServer::CheckConnectionId(int id) {
  if (FindConnection(id) == nullptr)
    return SetError(SocketResult::kInvalidConnectionId, "Invalid ConnectionId.");
  ClearLastError();
  return 0;
}

TcpServerConnection* TcpServer::FindOrFail(int id) {
  TcpServerConnection* connection = FindConnection(id);
  if (connection)
    ClearLastError();
  else
    SetError(SocketResult::kInvalidConnectionId, kInvalidId);
  return connection;
}

// A connection's own last error is where its setters leave theirs.
int TcpServer::TakeResult(TcpServerConnection& connection, int result) {
  return result ? SetError(result, connection.LastErrorText()) : 0;
}

int TcpServer::ConnectionIdOfSocket(SocketHandle socket) const {
  auto found = ids_by_socket_.find(socket);
  return found == ids_by_socket_.end() ? 0 : found->second;
}

bool TcpServer::GetConnectionState(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection && connection->connected_;
}

bool TcpServer::IsConnected(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection && connection->IsConnected();
}

SocketHandle TcpServer::GetConnectionSocket(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->Handle() : 0;
}

uint32_t TcpServer::GetConnectionUid(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->ConnectionUid() : 0;
}

std::string TcpServer::GetConnectionRemoteAddress(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->GetRemoteAddress() : "";
}

int TcpServer::GetConnectionRemotePort(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->GetRemotePort() : 0;
}

int TcpServer::GetConnectionTimeout(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->GetTimeout() : 0;
}

int TcpServer::GetConnectionIdleTimeout(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->GetIdleTimeout() : 0;
}

int TcpServer::SetConnectionIdleTimeout(int id, int value) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return SocketResult::kInvalidConnectionId;
  has_deadlines_ |= value > 0;
  return TakeResult(*connection, connection->SetIdleTimeout(value));
}

int TcpServer::GetConnectionEol(int id, std::string* eol) {
  if (TcpServerConnection* connection = FindOrFail(id)) *eol = connection->Eol();
  return 0;
}

int TcpServer::SetConnectionEol(int id, std::string_view eol) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return SocketResult::kInvalidConnectionId;
  return TakeResult(*connection, connection->SetEol(eol));
}

int TcpServer::SetConnectionAcceptData(int id, bool on) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return SocketResult::kInvalidConnectionId;
  return connection->connected_ ? connection->SetAcceptData(on) : 0;
}

int TcpServer::SetConnectionConnected(int id, bool on) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return SocketResult::kInvalidConnectionId;
  TcpServerConnection::InUse in_use(*connection);
  return TakeResult(*connection, connection->ConnectSocket(on));
}

int TcpServer::Disconnect(int id) {
  if (uses_tls_) {
    if (FindConnection(id) == nullptr) return 0;
    if (int error = DrainPendingOutput(*FindConnection(id))) return error;
  }
  return SetConnectionConnected(id, false);
}

int TcpServer::SendToConnection(int id, ByteView data) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return SocketResult::kInvalidConnectionId;
  return connection->GetTimeout() != 0 ? SendAll(id, data) : SendOnce(id, data);
}

int TcpServer::SendOnce(int id, ByteView data) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return SocketResult::kInvalidConnectionId;
  return TakeResult(*connection, connection->Send(data));
}

int TcpServer::SendAll(int id, ByteView data) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection == nullptr) return SocketResult::kInvalidConnectionId;
  TcpServerConnection::InUse in_use(*connection);
  return TakeResult(*connection, connection->SendAll(data));
}

int TcpServer::Send(int id, ByteView data) {
  TcpServerConnection* connection = FindOrFail(id);
  if (connection && connection->IsSendingFile())
    return SetError(SocketResult::kSendingFile, "Component is busy.");
  return SendToConnection(id, data);
}

int TcpServer::BytesSent(int id) {
  TcpServerConnection* connection = FindOrFail(id);
  return connection ? connection->BytesSent() : 0;
}

}  // namespace tarn
