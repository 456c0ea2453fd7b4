// TcpClient: connecting, closing, and what its socket's events lead to.

#include "netlib/sockets/tcp/tcp_client.h"

#include <array>
#include <utility>

#include "netlib/base/errors.h"
#include "netlib/sockets/auth_provider.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::AddressFamily;
using platform::SocketAddress;
using platform::SocketError;
using platform::SocketOption;

namespace {

constexpr int kDefaultLineLength = 2048;

}  // namespace

TcpClient::TcpClient() {
  if (line_buffer_.Allocate(kDefaultLineLength) != 0) throw std::bad_alloc();
}

TcpClient::~TcpClient() = default;

int TcpClient::SetLocalHost(const char* host) {
  const int error = Socket::SetLocalHost(host);
  return error != 0 && WillRaceFind(local_host_.c_str()) ? 0 : error;
}

int TcpClient::SetRemoteHost(const char* host) {
  ClearLastError();
  if (!tunnel_.IsUsed() && IsOpen())
    return SetError(SocketResult::kRemoteHostInUse,
                    "You cannot change the RemoteHost at this time. A connection is in progress.");
  remote_host_ = host ? host : "";
  if (tunnel_.IsUsed()) return 0;
  const int error = Resolve(remote_host_.c_str(), &remote_address_);
  return error != 0 && WillRaceFind(remote_host_.c_str()) ? 0 : error;
}

int TcpClient::SetRemotePort(int port) {
  ClearLastError();
  if (IsOpen())
    return SetError(SocketResult::kRemotePortInUse,
                    "You cannot change the RemotePort at this time. A connection is in progress.");
  remote_port_ = port;
  return 0;
}

int TcpClient::SetLocalPort(int port) {
  ClearLastError();
  if (IsOpen())
    return SetError(SocketResult::kLocalPortInUse,
                    "You cannot change the LocalPort at this time. A connection is in progress.");
  local_port_ = port;
  return 0;
}

int TcpClient::GetLocalPort() const {
  return IsOpen() ? Socket::GetLocalPort() : local_port_;
}

const char* TcpClient::GetLocalAddress() {
  ClearLastError();
  SocketAddress address;
  bool is_bound = connected_ && platform::GetSocketName(socket_, &address) == 0;
  return is_bound ? KeepAddressText(address) : Socket::GetLocalAddress();
}

std::string TcpClient::GetRemoteAddress() const {
  if (tunnel_.IsUsed()) return remote_host_;
  if (!use_ipv6_ && remote_address_.ipv4 == platform::kAnyIPv4) return "";
  return AddressText(Endpoint(remote_address_, 0));
}

int TcpClient::GetRemotePort() const {
  SocketAddress peer;
  return IsOpen() && platform::GetPeerName(socket_, &peer) == 0 ? peer.port : 0;
}

std::unique_ptr<TokenSource> TcpClient::MakeTokens() {
  return std::make_unique<AuthProvider>(*this, [this] { return GetLoginSettings(); });
}

LoginSettings TcpClient::GetLoginSettings() const {
  return {.uses_platform = security_settings_.use_system_sspi,
          .extended_protection = security_settings_.extended_protection,
          .channel_binding = is_secured_ ? security_->ChannelBinding() : std::string()};
}

TokenSource* TcpClient::Tokens() {
  if (tokens_ == nullptr) tokens_ = MakeTokens();
  return tokens_.get();
}

int TcpClient::GetIdleTimeout() const {
  return timeout_in_milliseconds_ ? idle_timeout_ : idle_timeout_ / 1000;
}

int TcpClient::SetIdleTimeout(int value) {
  idle_timeout_ = MillisecondsOf(value);
  ArmIdleTimeout();
  return 0;
}

int TcpClient::ConnectSocket(bool connect) {
  if (!connect) return Disconnect(0);
  ClearLastError();
  close_word_ = 0;
  if (IsOpen())
    return SetError(SocketResult::kAlreadyOpen,
                    "Already connected. If you want to reconnect, close the current connection first.");
  close_pending_ = false;
  line_buffer_.Clear();
  plaintext_.clear();
  Target target = ChooseTarget();
  return ip_version_ == IpVersion::kRace ? ConnectRacing(std::move(target)) : Attempt(target);
}

TcpClient::Target TcpClient::ChooseTarget() {
  if (tunnel_.IsUsed() && tunnel_.IsBypassed(remote_host_.c_str(), remote_port_, proxy_exceptions_.c_str())) {
    tunnel_.Drop();
    (void)SetRemoteHost(std::string(remote_host_).c_str());
  }
  if (!tunnel_.IsUsed()) return {remote_host_, remote_address_, remote_port_, use_ipv6_};
  const SocketAddress& proxy = tunnel_.HostAddress();
  return {tunnel_.Host(),
          {proxy.ipv4, proxy.ipv6},
          static_cast<int>(tunnel_.port),
          proxy.family == AddressFamily::kIPv6};
}

int TcpClient::Attempt(const Target& target) {
  bool tunnels = tunnel_.IsUsed();
  if (!target.is_ipv6 && target.address.ipv4 == platform::kAnyIPv4)
    return SetError(SocketResult::kRemoteHostInvalid, tunnels
                                                          ? "The FirewallHost address is invalid (0.0.0.0)."
                                                          : "The RemoteHost address is invalid (0.0.0.0).");
  if (target.port == 0)
    return SetError(SocketResult::kRemotePortInvalid,
                    tunnels ? "The FirewallPort is invalid (0)."
                            : "RemotePort can't be zero. Please specify a valid service port number.");
  connected_ = false;
  int error = OpenFor(target);
  if (error == 0 || error == SocketError::kWouldBlock) return 0;
  connecting_ = false;
  Close();
  return error;
}

int TcpClient::OpenFor(const Target& target) {
  const auto endpoint = [&](const HostAddress& address, int port) {
    SocketAddress found = Endpoint(address, port);
    found.family = target.is_ipv6 ? AddressFamily::kIPv6 : AddressFamily::kIPv4;  // a proxy's may be another
    return found;
  };
  if (int error = platform::OpenSocket(endpoint({}, 0).family, platform::SocketKind::kStream, &socket_))
    return error;
  if (share_local_port_) (void)SetShareLocalPort(true);
  bool binds = target.is_ipv6
                   ? bind_ipv6_address_ && (local_port_ != 0 || local_address_.ipv6 != platform::kAnyIPv6)
                   : local_port_ != 0 || local_address_.ipv4 != platform::kAnyIPv4;
  if (binds)
    if (int error = platform::Bind(socket_, endpoint(local_address_, local_port_))) return error;
  (void)SetKeepAlive(keep_alive_);
  (void)SetLinger(linger_);
  (void)SetInBufferSize(in_buffer_size_);
  (void)SetOutBufferSize(out_buffer_size_);
  (void)platform::SetSocketOption(socket_, SocketOption::kUrgentDataInline, 1);
  if (no_delay_) (void)SetTcpNoDelay(true);
  constexpr uint32_t kAll =
      SocketEvent::kRead | SocketEvent::kWrite | SocketEvent::kConnect | SocketEvent::kClose;
  if (int error = platform::SetNonBlocking(socket_)) return error;
  connecting_ = true;
  int result = platform::Connect(socket_, endpoint(target.address, target.port));
  if (result != 0 && result != SocketError::kWouldBlock) return result;
  // Not before: a socket that isn't connecting looks like one that has failed to a thread that watches it.
  if (int error = AsyncSelect(SocketMessage::kConnection, kAll)) return error;
  return result;
}

void TcpClient::TakeOver(SocketHandle accepted) {
  socket_ = accepted;
  connected_ = true;
  SocketAddress peer;
  if (platform::GetPeerName(accepted, &peer) != 0) return;  // gone already, which reading will tell
  remote_address_ = {peer.ipv4, peer.ipv6};
  use_ipv6_ = peer.family == AddressFamily::kIPv6;
  if (use_ipv6_ && platform::HoldsIPv4(peer.ipv6, &remote_address_.ipv4)) use_ipv6_ = false;
}

int TcpClient::Disconnect(uint32_t event_word) {
  if (!IsOpen()) return Close();
  if (uses_tls_ && IsSecured()) {
    security_->SendCloseNotify();
    if (!was_established_) security_->Abandon();
  }
  if (in_receive_ && DefersDisconnect()) {
    AsyncSelect(0, 0);
    close_word_ = event_word;
    close_pending_ = true;
    return 0;
  }
  AsyncSelect(0, 0);
  // A reading event still uses the buffer, and what follows is not for who ends the connection inside it.
  const bool may_receive = connected_ && (!IsSecured() || was_established_);
  if (accept_data_ && may_receive && !std::exchange(in_receive_, true)) Receive(ReceiveMode::kLast);
  if (std::exchange(connected_, false)) {
    tunnel_.OnDisconnected(ErrorOfEvent(event_word));
    record_.Close();
  }
  return Close();
}

// The system resets a connection that is closed with unread data, and the other side then loses what was sent to it.
void TcpClient::DropUnread() {
  constexpr int kMostParts = 256;  // more than a socket holds, but not all that somebody may go on sending
  std::array<uint8_t, 65536> part;
  int received = 1;
  for (int i = 0; i < kMostParts && received > 0; ++i)
    if (platform::Receive(socket_, part.data(), static_cast<int>(part.size()), &received) != 0) return;
}

int TcpClient::Close() {
  if (std::exchange(is_secured_, false)) security_->Abandon();
  if (IsOpen() && linger_ && !connecting_) DropUnread();
  CloseSocket();
  bytes_sent_ = 0;
  connected_ = connecting_ = in_receive_ = close_pending_ = has_received_end_ = false;
  accept_data_ = true;
  return 0;
}

int TcpClient::OnSocketMessage(uint32_t message, SocketHandle socket, uint32_t event_word) {
  if (message != SocketMessage::kConnection || socket != socket_ || !IsOpen())
    return Socket::OnSocketMessage(message, socket, event_word);
  switch (EventOf(event_word)) {
    case SocketEvent::kRead:
      return TakesReadEvents() ? OnReadable() : 0;
    case SocketEvent::kWrite:
      return IsSecured() ? OnWritable() : OnReadyToSend();
    case SocketEvent::kConnect:
      return OnConnectEnded(ErrorOfEvent(event_word));
    case SocketEvent::kClose:
      return connecting_ ? Receive(ReceiveMode::kNormal) : Disconnect(event_word);
    default:
      return 0;
  }
}

int TcpClient::OnConnectEnded(int error) {
  connecting_ = false;
  if (error == 0) {
    connected_ = true;
    error = record_.Open();
    if (error == 0) return tunnel_.OnConnect(0);
    SetError(error, "Error opening file specified by RecordToFile.");
  }
  connected_ = false;
  int result = race_.has_second_try ? 0 : tunnel_.OnConnect(error);
  Close();
  return result;
}

bool TcpClient::WaitEvents(int milliseconds) {
  bool goes_on = Socket::WaitEvents(milliseconds);
  if (IsIdleTooLong()) ConnectSocket(false);
  return goes_on;
}

bool TcpClient::IsIdleTooLong() const {
  return connected_ && tunnel_.IsPassed() && GetIdleTimeout() >= 1 && idle_deadline_ != 0 &&
         platform::GetTickCount64() > idle_deadline_;
}

}  // namespace tarn
