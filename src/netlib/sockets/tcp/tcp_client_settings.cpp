// TcpClient: its settings, and the options of its socket that some of them are.

#include "netlib/base/component/setting_table.h"
#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn {

using platform::SocketOption;

namespace {

constexpr int kDefaultKeepAliveTime = 7'200'000;
constexpr int kDefaultKeepAliveInterval = 1000;
constexpr size_t kLongestCredential = 255;

std::string Credential(const ConfigSetting& setting) {
  return std::string(setting.value.View().substr(0, kLongestCredential));
}

}  // namespace

int TcpClient::SetKeepAlive(bool on) {
  keep_alive_ = on;
  if (!IsOpen()) return 0;
  if (int error = platform::SetSocketOption(socket_, SocketOption::kKeepAlive, on)) {
    int value = 0;
    if (platform::GetSocketOption(socket_, SocketOption::kKeepAlive, &value) == 0) keep_alive_ = value != 0;
    return error;
  }
  if (!on || (keep_alive_time_ == 0 && keep_alive_interval_ == 0 && keep_alive_probes_ == 0)) return 0;
  return platform::SetKeepAliveTimes(
      socket_, static_cast<uint32_t>(keep_alive_time_ ? keep_alive_time_ : kDefaultKeepAliveTime),
      static_cast<uint32_t>(keep_alive_interval_ ? keep_alive_interval_ : kDefaultKeepAliveInterval),
      keep_alive_probes_);
}

int TcpClient::SetKeepAliveValue(int* kept, int value) {
  *kept = value;
  return SetKeepAlive(keep_alive_ || keep_alive_time_ > 0 || keep_alive_interval_ > 0 ||
                      keep_alive_probes_ > 0);
}

// Off means that a close drops what was not sent yet.
int TcpClient::SetLinger(bool on) {
  if (IsOpen())
    if (int error = platform::SetLinger(socket_, !on || linger_time_ > 0, on ? linger_time_ : 0))
      return error;
  linger_ = on;
  return 0;
}

int TcpClient::SetTcpNoDelay(bool on) {
  if (IsOpen())
    if (int error = platform::SetSocketOption(socket_, SocketOption::kNoDelay, on)) return error;
  no_delay_ = on;
  return 0;
}

int TcpClient::SetShareLocalPort(bool on) {
  share_local_port_ = on;
  return on && IsOpen() ? platform::SetSocketOption(socket_, SocketOption::kShareAddress, 1) : 0;
}

int TcpClient::SetInBufferSize(unsigned size) {
  return SetBufferSize(SocketOption::kReceiveBuffer, size, &in_buffer_size_);
}

int TcpClient::SetOutBufferSize(unsigned size) {
  return SetBufferSize(SocketOption::kSendBuffer, size, &out_buffer_size_);
}

int TcpClient::SetFirewallType(int type) {
  constexpr unsigned kHttpPort = 80;
  constexpr unsigned kSocksPort = 1080;
  tunnel_.type = static_cast<FirewallType>(type);
  unsigned port = 0;
  switch (tunnel_.type) {
    case FirewallType::kHttp:
    case FirewallType::kHttpNtlm:
    case FirewallType::kHttpNegotiate:
    case FirewallType::kHttpDigest:
      port = kHttpPort;
      break;
    case FirewallType::kSocks4:
    case FirewallType::kSocks5:
    case FirewallType::kSocks4a:
      port = kSocksPort;
      break;
    default:
      break;
  }
  if (port == 0 || tunnel_.port == 0) tunnel_.port = port;
  return 0;
}

namespace {

struct AuthScheme {
  int scheme;
  FirewallType type;
};
constexpr AuthScheme kAuthSchemes[] = {
    {1, FirewallType::kHttpDigest},
    {4, FirewallType::kHttpNtlm},
    {5, FirewallType::kHttpNegotiate},
    {3, FirewallType::kNone},  // also what every other type answers
};

int SchemeOf(FirewallType type) {
  for (const AuthScheme& row : kAuthSchemes)
    if (row.type == type) return row.scheme;
  return kAuthSchemes[3].scheme;
}

}  // namespace

int TcpClient::SetAuthScheme(int scheme) {
  for (const AuthScheme& row : kAuthSchemes)
    if (row.scheme == scheme) return SetFirewallType(static_cast<int>(row.type));
  return SetError(SocketResult::kInvalidValue, "Invalid FirewallTunnelAuthScheme value");
}

int TcpClient::Config(ConfigSetting& setting, const char** result) {
  using Client = TcpClient;
  using Row = SettingRow<Client>;
  using Setting = const ConfigSetting;
  static constexpr Row kRows[] = {
      {"ShareLocalPort", [](Client& c, Setting& s) { return c.SetShareLocalPort(s.GetBool()); },
       [](Client& c, Setting&) { return SettingText(c.share_local_port_); }},
      Row::Field<&Client::max_transfer_rate_>("MaxTransferRate"),
      {"SplitCRLF", [](Client& c, Setting& s) { return c.line_buffer_.SetSplitCrLf(s.GetBool()), 0; },
       [](Client& c, Setting&) { return SettingText(c.line_buffer_.SplitsCrLf()); }},
      {"MaxLineLength", [](Client& c, Setting& s) { return c.SetMaxLineLength(s.GetInt()); },
       [](Client& c, Setting&) { return SettingText(c.GetMaxLineLength()); }},
      Row::ReadOnly<&Client::socket_>("SocketHandle"),
      {"LocalHost", [](Client& c, Setting& s) { return c.SetLocalHost(s.value.Data()); },
       [](Client& c, Setting&) { return std::string(c.GetLocalAddress()); }},
      {"LocalPort", [](Client& c, Setting& s) { return c.SetLocalPort(s.GetInt()); },
       [](Client& c, Setting&) { return SettingText(c.GetLocalPort()); }},
      {"FirewallAutoDetect", [](Client& c, Setting& s) { return c.tunnel_.SetAutoDetect(s.GetBool()); },
       [](Client& c, Setting&) { return SettingText(c.tunnel_.AutoDetects()); }},
      {"FirewallHost", [](Client& c, Setting& s) { return c.tunnel_.SetHost(s.value.View()); },
       [](Client& c, Setting&) {
         const platform::SocketAddress& address = c.tunnel_.HostAddress();
         const bool is_none =
             address.family == platform::AddressFamily::kIPv4 && address.ipv4 == platform::kAnyIPv4;
         return is_none ? std::string() : platform::AddressText(address);
       }},
      {"FirewallPort",
       [](Client& c, Setting& s) { return c.tunnel_.port = static_cast<unsigned>(s.GetInt()), 0; },
       [](Client& c, Setting&) { return SettingText(c.tunnel_.port); }},
      {"FirewallType", [](Client& c, Setting& s) { return c.SetFirewallType(s.GetInt()); },
       [](Client& c, Setting&) { return SettingText(static_cast<int>(c.tunnel_.type)); }},
      {"FirewallUser", [](Client& c, Setting& s) { return c.tunnel_.user = Credential(s), 0; },
       [](Client& c, Setting&) { return c.tunnel_.user; }},
      {"FirewallPassword", [](Client& c, Setting& s) { return c.tunnel_.password = Credential(s), 0; },
       [](Client& c, Setting&) { return c.tunnel_.password; }},
      {"FirewallTunnelDigestAuthURI",
       [](Client& c, Setting& s) { return c.tunnel_.digest_uri = s.value.View(), 0; },
       [](Client& c, Setting&) { return c.tunnel_.digest_uri; }},
      {"FirewallTunnelAuthScheme", [](Client& c, Setting& s) { return c.SetAuthScheme(s.GetInt()); },
       [](Client& c, Setting&) { return SettingText(SchemeOf(c.tunnel_.type)); }},
      {"FirewallData", [](Client&, Setting&) { return 0; }, [](Client&, Setting&) { return std::string(); }},
      {"InBufferSize",
       [](Client& c, Setting& s) { return c.SetInBufferSize(static_cast<unsigned>(s.GetInt())); },
       [](Client& c, Setting&) { return SettingText(c.in_buffer_size_); }},
      {"OutBufferSize",
       [](Client& c, Setting& s) { return c.SetOutBufferSize(static_cast<unsigned>(s.GetInt())); },
       [](Client& c, Setting&) { return SettingText(c.out_buffer_size_); }},
      {"TcpNoDelay", [](Client& c, Setting& s) { return c.SetTcpNoDelay(s.GetBool()); },
       [](Client& c, Setting&) { return SettingText(c.no_delay_); }},
      {"TCPKeepAlive", [](Client& c, Setting& s) { return c.SetKeepAlive(s.GetBool()); },
       [](Client& c, Setting&) { return SettingText(c.keep_alive_); }},
      {"KeepAliveTime",
       [](Client& c, Setting& s) { return c.SetKeepAliveValue(&c.keep_alive_time_, s.GetInt()); },
       [](Client& c, Setting&) { return SettingText(c.keep_alive_time_); }},
      {"KeepAliveInterval",
       [](Client& c, Setting& s) { return c.SetKeepAliveValue(&c.keep_alive_interval_, s.GetInt()); },
       [](Client& c, Setting&) { return SettingText(c.keep_alive_interval_); }},
      Row::Field<&Client::max_receive_time_>("MaxReceiveDataTime"),
      Row::Field<&Client::max_receive_time_>("MaxReadTime"),
      {"LingerTime",
       [](Client& c, Setting& s) { return c.linger_time_ = s.GetInt(), c.SetLinger(c.linger_); },
       [](Client& c, Setting&) { return SettingText(c.linger_time_); }},
      {"Linger", [](Client& c, Setting& s) { return c.SetLinger(s.GetBool()); },
       [](Client& c, Setting&) { return SettingText(c.linger_); }},
      Row::Field<&Client::shuts_down_tls_gracefully_>("GracefullyShutDownSSL"),
      Row::Field<&Client::proxy_exceptions_>("ProxyExceptionsList"),
      Row::Field<&Client::bind_ipv6_address_>("BindIPv6Address"),
      Row::ReadOnly<&Client::remote_host_>("RemoteHostName"),
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  if (auto answer = GetTransportSettings().Config(*this, setting, result)) return *answer;
  return Socket::Config(setting, result);
}

}  // namespace tarn
