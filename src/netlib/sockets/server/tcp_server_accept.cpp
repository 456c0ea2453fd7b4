// TcpServer: who may connect, and what a new connection starts with.

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/base/out_of_memory.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/wildcard.h"
#include "netlib/sockets/server/tcp_server.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::SocketAddress;
using platform::SocketError;
using platform::SocketOption;

namespace {

bool LooksLikeName(std::string_view entry) {
  auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-'; };
  return entry.find(':') == std::string_view::npos && std::ranges::any_of(entry, is_letter);
}

bool IsAddressOf(std::string_view host, const std::string& address) {
  std::vector<SocketAddress> found;
  if (platform::LookUpAll(std::string(host).c_str(), &found) != 0) return false;
  return std::ranges::any_of(found, [&](const SocketAddress& candidate) {
    return address == (candidate.family == platform::AddressFamily::kIPv4
                           ? platform::IPv4Text(candidate.ipv4)
                           : platform::IPv6Text(candidate.ipv6));
  });
}

// An IPv6 address has many spellings. The scope counts only where the entry names one.
bool IsSameIPv6(std::string_view entry, const std::string& address) {
  if (entry.find(':') == entry.npos || entry.find_first_of("*?[") != entry.npos) return false;
  platform::IPv6Address listed, client;
  if (platform::LookUpIPv6(std::string(entry).c_str(), &listed) != 0) return false;
  if (platform::LookUpIPv6(address.c_str(), &client) != 0) return false;
  return listed.bytes == client.bytes && (listed.scope == 0 || listed.scope == client.scope);
}

bool IsListed(const std::string& address, std::string_view list) {
  while (!list.empty()) {
    size_t comma = list.find(',');
    std::string_view entry = TrimSpaces(list.substr(0, comma));
    if (HostMatch(address, entry, true) || IsSameIPv6(entry, address) ||
        (LooksLikeName(entry) && IsAddressOf(entry, address)))
      return true;
    list = comma == std::string_view::npos ? "" : list.substr(comma + 1);
  }
  return false;
}

}  // namespace

// Without an address only those lists let a client in that let everybody in.
bool TcpServer::IsAllowed(const std::string& address) const {
  bool allows_all = allowed_clients_.empty() || allowed_clients_ == "*";
  if (address.empty()) return allows_all && denied_clients_.empty();
  return !IsListed(address, denied_clients_) && (allows_all || IsListed(address, allowed_clients_));
}

std::unique_ptr<TcpServerConnection> TcpServer::CreateConnection() {
  return std::make_unique<TcpServerConnection>(*this);
}

// Several may have come since the last round.
void TcpServer::AcceptWaiting() {
  constexpr int kMostAtOnce = 64;
  for (int i = 0; i < kMostAtOnce && IsOpen(); ++i)
    if (OnSocketMessage(SocketMessage::kListener, Handle(), EventWord(SocketEvent::kAccept)) != 0) return;
}

// The waiting client would be told of again at once, and can't be let in before another has gone.
void TcpServer::PauseAccepting() {
  constexpr uint64_t kPause = 100;  // milliseconds
  accepts_again_at_ = platform::GetTickCount64() + kPause;
  AsyncSelect(SocketMessage::kListener, 0);
}

// What it returns ends a row of them.
int TcpServer::AcceptOne() {
  SocketHandle accepted;
  if (int error = AcceptSocket(&accepted)) {
    if (error == SocketError::kWouldBlock || error == SocketError::kInterrupted) return error;
    if (error == SocketError::kTooManyOpen || error == SocketError::kNoBuffers) PauseAccepting();
    FormatNetworkError(error);
    FireError(0, error, ("ACCEPT: " + std::string(LastErrorText())).c_str());
    return error;
  }
  auto slot = std::ranges::find_if(connections_, [](auto& candidate) { return candidate == nullptr; });
  bool has_room = slot != connections_.end();
  std::unique_ptr<TcpServerConnection> made;
  if (has_room) (void)CatchOutOfMemory([&] { return made = CreateConnection(), 0; });
  if (made == nullptr) {  // the client would wait for ever
    FireError(0, Error::kOutOfMemory,
              has_room ? "Can't allocate new connection." : "Out of connection slots.");
    platform::CloseSocket(accepted);
    return 0;
  }
  int id = static_cast<int>(slot - connections_.begin()) + 1;
  highest_id_ = std::max(highest_id_, id);
  *slot = std::move(made);
  Greet(**slot, id, accepted);
  return 0;
}

void TcpServer::Greet(TcpServerConnection& connection, int id, SocketHandle accepted) {
  TcpServerConnection::InUse in_use(connection);
  ids_by_socket_[accepted] = id;
  ReportSetUp(connection.SetMaxLineLength(max_line_length_), "Can't allocate LineBuffer.");
  if (++last_uid_ == 0) ++last_uid_;
  (void)connection.SetUseWindowsMessages(UsesWindowsMessages());
  connection.pool_ = pool_;
  connection.accept_data_ = false;  // until the application has answered
  ReportSetUp(connection.Attach(id, last_uid_, accepted), "Error attaching new connection (WSAAsyncSelect).");

  std::string address = connection.GetRemoteAddress();
  bool accepts = IsAllowed(address);
  FireConnectionRequest(address.c_str(), connection.GetRemotePort(), &accepts);
  if (!connection.connected_) return;  // the application has ended it already
  if (!accepts) {
    ReleaseConnection(id);
    connection.Close();
    return;
  }
  SetUpConnection(connection);
  OnConnectionReady(connection);
  connection.SetAcceptData(connection.AcceptsData());  // the application may have switched it off
}

void TcpServer::ReportSetUp(int error, const char* text) {
  if (error != 0) FireError(0, error, text);
}

void TcpServer::SetUpConnection(TcpServerConnection& connection) {
  (void)connection.SetInBufferSize(in_buffer_size_);
  (void)connection.SetOutBufferSize(out_buffer_size_);
  if (!linger_)  // else a socket is as it has to be
    ReportSetUp(connection.SetLinger(false), "Error setting Linger option for new connection.");
  ReportSetUp(connection.SetDebugLog(LogDebugFile(), LogDebugOption()),
              "Error setting LogDebugFile for new connection.");
  connection.keep_alive_probes_ = keep_alive_.probes;
  connection.keep_alive_time_ = keep_alive_.time;
  connection.keep_alive_interval_ = keep_alive_.interval;
  if (keep_alive_.on)
    ReportSetUp(connection.SetKeepAlive(true), "Error setting KeepAlive option for new connection.");
  if (!record_file_name_.empty()) {
    String name;
    ReportSetUp(name.Format("%s_%d", record_file_name_.c_str(), connection.id_),
                "Error setting RecordFileName option for new connection.");
    connection.record_file_name_ = name.View();
    ReportSetUp(connection.record_.Open(), "Error setting StartRecording option for new connection.");
  }
  connection.max_receive_time_ = max_receive_time_;
  (void)platform::SetSocketOption(connection.Handle(), SocketOption::kUrgentDataInline, 1);
  if (no_delay_)
    ReportSetUp(connection.SetTcpNoDelay(true), "Error setting TCP_NODELAY option for new connection.");
  connection.max_transfer_rate_ = max_transfer_rate_;
  (void)connection.SetIdleTimeout(default_idle_timeout_);
  has_deadlines_ |= default_idle_timeout_ > 0;
}

int TcpServer::OnConnectionReady(TcpServerConnection& connection) {
  ++connection_count_;
  connection.is_counted_ = true;
  connection.AskAgainFor(SocketEvent::kWrite);  // not before: the application doesn't know it yet
  connection.ArmIdleTimeout();
  if (uses_tls_) {
    StartTls(connection);
    return 0;
  }
  connection.accept_data_ = true;
  return FireConnected(connection.id_, 0, "OK");
}

int TcpServer::OnConnectionDisconnected(TcpServerConnection& connection, int code, const char* text) {
  if (!connection.is_counted_) return 0;  // the application was never told of it
  connection.is_counted_ = false;
  --connection_count_;
  if (connection.uses_tls_ && !connection.was_established_) return OnHandshakeEnded(connection);
  return FireDisconnected(connection.id_, code, text);
}

}  // namespace tarn
