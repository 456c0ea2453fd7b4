// TcpServer: listening, and the rounds in which everything happens.

#include "netlib/sockets/server/tcp_server.h"

#include <algorithm>
#include <utility>

#include "netlib/base/errors.h"
#include "platform/clock/times.h"
#include "platform/errors.h"

namespace tarn {

using platform::AddressFamily;
using platform::Readiness;
using platform::SocketError;
using platform::SocketOption;

namespace {

constexpr int kDefaultConnections = 1000;
constexpr int kMostConnections = 100'000;

// In the socket set a connection is named so, which puts the answers in the order of the slots. Its uid tells it from
// an earlier one of the same slot.
constexpr uint64_t kListenerTag = ~uint64_t{0};
constexpr uint64_t TagOf(int id, uint32_t uid) {
  return static_cast<uint64_t>(id) << 32 | uid;
}

}  // namespace

TcpServer::TcpServer() {
  constexpr int kTls12 = 0x0C00;
  in_buffer_size_ = out_buffer_size_ = 0;  // the system's own
  security_settings_.enabled_protocols = kTls12;
  security_settings_.enable_renegotiation = false;
  connections_.resize(kDefaultConnections);
}

TcpServer::~TcpServer() {
  CloseSocket();
  connections_.clear();
}

int TcpServer::SetLocalHost(const char* text) {
  if (IsListening())
    return SetError(SocketResult::kLocalHostInUse, "Cannot change LocalHost when Listelle is Listening.");
  return Socket::SetLocalHost(text);
}

int TcpServer::SetLocalPort(int port) {
  if (IsListening())
    return SetError(SocketResult::kLocalPortInUse, "Cannot change LocalPort when Listelle is Listening.");
  if (port < 0 || port > 0xFFFF) return SetErrorFromSystem(platform::SystemError::kInvalidParameter);
  local_port_ = port;
  return 0;
}

int TcpServer::GetLocalPort() const {
  return local_port_ != 0 ? local_port_ : Socket::GetLocalPort();
}

int TcpServer::SetMaxConnections(int count) {
  if (listened_)
    return SetError(SocketResult::kMaxConnectionsFixed,
                    "Can't change MaxConnections after setting Listening to True.");
  if (count < 1 || count > kMostConnections)
    return SetError(SocketResult::kMaxConnectionsFixed, "MaxConnections must be between 1 and 100,000.");
  connections_.clear();
  connections_.resize(static_cast<size_t>(count));
  return 0;
}

int TcpServer::SetListening(bool on) {
  if (on == IsListening()) return 0;
  if (on && (uses_tls_ || start_mode_ == TlsStart::kExplicit))
    if (int error = MakeServerSecurity(*this, GetTransportOptions(), &security_)) return error;
  return Listen(on);
}

int TcpServer::Listen(bool on) {
  if (!on) {
    Sweep();
    CloseSocket();
    return 0;
  }
  ClearLastError();
  listened_ = true;
  if (IsListening()) return SetError(SocketResult::kAlreadyOpen, "Listelle is already listening.");
  const int error = StartListening();
  if (error == 0) return 0;
  CloseSocket();
  return FormatNetworkError(error);
}

int TcpServer::StartListening() {
  // An unknown host has no address, and without one the server would listen at all of them.
  if (int error = Resolve(local_host_.c_str(), &local_address_)) return error;
  AddressFamily family = use_ipv6_ ? AddressFamily::kIPv6 : AddressFamily::kIPv4;
  if (int error = platform::OpenSocket(family, platform::SocketKind::kStream, &socket_)) return error;
  if (use_ipv6_) {
    bool serves_both = ip_version_ == IpVersion::kTrySixFirst;
    (void)platform::SetSocketOption(socket_, SocketOption::kOnlyIPv6, !serves_both);
  }
  SocketOption sharing = bind_exclusively_ ? SocketOption::kExclusiveAddress : SocketOption::kShareAddress;
  if (int error = platform::SetSocketOption(socket_, sharing, 1)) return error;
  if (int error = platform::Bind(socket_, Endpoint(local_address_, local_port_))) return error;
  if (int error = platform::Listen(socket_, backlog_)) return error;
  return AsyncSelect(SocketMessage::kListener, SocketEvent::kAccept);
}

int TcpServer::Shutdown() {
  if (int error = SetListening(false)) return error;
  for (int id = 1; id <= MaxConnections(); ++id)
    if (FindConnection(id) && Disconnect(id) != 0) SetConnectionConnected(id, false);
  Sweep();
  return 0;
}

int TcpServer::DoEvents() {
  FlushConnections();
  SendPendingAll();
  CheckDeadlines();
  return 0;
}

bool TcpServer::WaitEvents(int milliseconds) {
  if (accepts_again_at_ != 0 && platform::GetTickCount64() >= accepts_again_at_) {
    accepts_again_at_ = 0;
    if (IsOpen()) AskAgainFor(SocketEvent::kAccept);
  }
  return Socket::WaitEvents(milliseconds);
}

int TcpServer::FlushConnections() {
  WaitEvents(WaitSlice());
  Sweep();
  return 0;
}

int TcpServer::SendPendingAll() {
  if (!sends_files_ || std::exchange(in_pending_pass_, true)) return 0;
  sends_files_ = false;
  for (int id = 1; id <= highest_id_; ++id) {
    TcpServerConnection* connection = FindConnection(id);
    if (connection == nullptr || !connection->IsSendingFile()) continue;
    TcpServerConnection::InUse in_use(*connection);
    connection->SendFileLoop();
    if (connection->IsSendingFile() && connection->IsConnected()) sends_files_ = true;
  }
  in_pending_pass_ = false;
  return 0;
}

// Every connection's socket and the listening one are asked for together, and the wait ends with the first that has
// something. Each then handles its own events, which may end any of the others.
int TcpServer::PollSockets(int milliseconds) {
  std::vector<platform::ReadySocket> ready;
  int error = socket_set_.Wait(owed_reads_.empty() ? milliseconds : 0, &ready);
  if (error != 0) return error == SocketError::kInterrupted ? 0 : Error::kRefused;
  for (uint64_t tag : std::exchange(owed_reads_, {})) ready.push_back({tag, 0});
  std::ranges::sort(ready, {}, &platform::ReadySocket::tag);
  for (const platform::ReadySocket& socket : ready)
    socket.tag == kListenerTag ? AcceptWaiting() : HandleConnection(socket.tag, socket.ready);
  Sweep();
  return 0;
}

void TcpServer::HandleConnection(uint64_t tag, unsigned ready) {
  TcpServerConnection* connection = FindConnection(static_cast<int>(tag >> 32));
  if (connection == nullptr || connection->ConnectionUid() != static_cast<uint32_t>(tag)) return;
  TcpServerConnection::InUse in_use(*connection);
  connection->in_owed_reads_ = false;
  connection->DeliverOwedRead();
  connection->DeliverReadiness(ready);
  UpdateWatch(*connection);
}

// The set is told only of what differs: a connection that answers each request whole costs it nothing.
void TcpServer::UpdateWatch(TcpServerConnection& connection) {
  if (connection.id_ == 0) return;
  uint64_t tag = TagOf(connection.id_, connection.uid_);
  bool owes_read = connection.OwesRead() && connection.TakesReadEvents() &&
                   !std::exchange(connection.in_owed_reads_, true);
  unsigned wanted = connection.IsOpen() ? connection.WantedReadiness() : 0;
  if (!Polls()) {
    if (wanted != connection.watched_ || owes_read)
      WatchSocket(connection.Handle(), wanted, SocketMessage::kConnection, owes_read);
    connection.watched_ = wanted;
    if (wanted == 0) connection.in_owed_reads_ = false;  // what was posted has gone with the watch
    return;
  }
  if (owes_read) owed_reads_.push_back(tag);
  if (wanted == connection.watched_) return;
  // One that wants nothing leaves the set, which would tell of its failure again and again.
  if (wanted == 0)
    socket_set_.Remove(connection.Handle());
  else if (int error = socket_set_.Watch(connection.Handle(), wanted, tag))
    FireError(connection.id_, error, "Error attaching new connection (WSAAsyncSelect).");
  connection.watched_ = wanted;
}

void TcpServer::OnSocketReady(SocketHandle socket, unsigned ready) {
  if (socket == Handle()) {
    AcceptWaiting();
    OnWatchChanged();
  } else if (TcpServerConnection* connection = FindConnection(ConnectionIdOfSocket(socket))) {
    connection->watched_ = 0;  // each message ends the watch
    HandleConnection(TagOf(connection->ConnectionId(), connection->ConnectionUid()), ready);
  }
  Sweep();
}

void TcpServer::OnWatchChanged() {
  if (!Polls()) return Socket::OnWatchChanged();
  if (!IsOpen()) return;
  if (WantedReadiness() != 0)
    (void)socket_set_.Watch(Handle(), Readiness::kReadable, kListenerTag);
  else
    socket_set_.Remove(Handle());
}

int TcpServer::OnSocketMessage(uint32_t message, SocketHandle socket, uint32_t event_word) {
  if (message == SocketMessage::kListener && socket == Handle() && IsOpen()) {
    Sweep();
    return EventOf(event_word) == SocketEvent::kAccept ? AcceptOne() : 0;
  }
  if (message != SocketMessage::kConnection) return Socket::OnSocketMessage(message, socket, event_word);
  Sweep();
  TcpServerConnection* connection = FindConnection(ConnectionIdOfSocket(socket));
  if (connection == nullptr) return 0;
  int result = connection->OnSocketMessage(message, socket, event_word);
  Sweep();
  return result;
}

// A connection that is in use, and so on the stack, stays in its slot; a later sweep takes it.
bool TcpServer::ReleaseConnection(int id) {
  TcpServerConnection* connection = FindConnection(id);
  if (connection == nullptr) return true;
  if (ConnectionIdOfSocket(connection->Handle()) == id) ids_by_socket_.erase(connection->Handle());
  if (connection->users_ > 0) {
    if (!std::exchange(connection->waits_for_removal_, true)) ++waiting_removals_;
    return false;
  }
  if (connection->waits_for_removal_) --waiting_removals_;
  OnConnectionRemoved(id);
  connections_[static_cast<size_t>(id) - 1].reset();
  if (id == highest_id_) --highest_id_;
  return true;
}

void TcpServer::Sweep() {
  for (int id = highest_id_; id > 0 && waiting_removals_ > 0; --id) {
    TcpServerConnection* connection = FindConnection(id);
    if (connection && connection->waits_for_removal_ && connection->users_ == 0) ReleaseConnection(id);
  }
}

void TcpServer::CheckDeadlines() {
  if (!has_deadlines_) return;
  constexpr uint64_t kPeriod = 10;  // milliseconds
  uint64_t now = platform::GetTickCount64();
  if (now - last_deadline_check_ < kPeriod) return;
  last_deadline_check_ = now;
  for (int id = highest_id_; id > 0; --id) {
    TcpServerConnection* connection = FindConnection(id);
    if (connection == nullptr) continue;
    if (connection->handshake_deadline_ != 0 && now > connection->handshake_deadline_) {
      connection->handshake_code_ = SocketResult::kWaitInterrupted;
      connection->ConnectSocket(false);
    } else if (connection->IsIdleTooLong()) {
      connection->ConnectSocket(false);
    }
  }
  Sweep();
}

}  // namespace tarn
