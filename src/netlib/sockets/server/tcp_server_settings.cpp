// TcpServer: its settings. Some are those of one connection, whose id is the setting's index.

#include "netlib/base/component/setting_table.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/sockets/server/tcp_server.h"

namespace tarn {

namespace {

// Without an id the server answers these for itself.
bool IsOfConnection(const ConfigSetting& setting) {
  constexpr std::string_view kNegotiated = "SSLNegotiated";
  return setting.Is("SSLEnabledCipherSuites") ||
         (setting.is_query &&
          EqualsIgnoreCase(setting.name.View().substr(0, kNegotiated.size()), kNegotiated));
}

}  // namespace

int TcpServer::SetKeepAliveValue(int* kept, int value) {
  *kept = value;
  keep_alive_.on =
      keep_alive_.on || keep_alive_.time > 0 || keep_alive_.interval > 0 || keep_alive_.probes > 0;
  return 0;
}

std::string TcpServer::ConnectionList() const {
  std::string list;
  for (int id = 1; id <= highest_id_; ++id) {
    const TcpServerConnection* connection = connections_[static_cast<size_t>(id) - 1].get();
    if (connection && (connection->connected_ || connection->users_ > 0))
      list += (list.empty() ? "" : " ") + std::to_string(id);
  }
  return list;
}

// Empty for a connection that isn't there; asking for it has left the error.
template <typename Number>
std::string TcpServer::TextOfConnection(const ConfigSetting& setting, Number value) {
  return FindConnection(setting.index) ? SettingText(value) : std::string();
}

int TcpServer::Config(ConfigSetting& setting, const char** result) {
  using Server = TcpServer;
  using Row = SettingRow<Server>;
  using Setting = const ConfigSetting;
  if (setting.index >= 0 && IsOfConnection(setting)) {
    TcpServerConnection* connection = FindOrFail(setting.index);
    if (connection == nullptr) return SetConfigResult(result, "");
    if (!setting.is_query) return SetConnectionCipherSuites(setting.index, setting.value.View());
    return connection->security_settings_.Config(*this, setting, result).value_or(0);
  }

  constexpr auto kReadOnly = [](Server&, Setting&) -> int { return Error::kRefused; };
  constexpr auto kSetProbes = [](Server& server, Setting& s) {
    return server.SetKeepAliveValue(&server.keep_alive_.probes, s.GetInt());
  };
  constexpr auto kProbesText = [](Server& server, Setting&) {
    return SettingText(server.keep_alive_.probes);
  };
  constexpr auto kSetSuites = [](Server& server, Setting& s) {
    return server.security_settings_.enabled_cipher_suites = s.value.View(), 0;
  };
  constexpr auto kSuitesText = [](Server& server, Setting&) {
    return server.security_settings_.enabled_cipher_suites;
  };
  constexpr auto kSetMasking = [](Server& server, Setting& s) {
    return server.masks_sensitive_data_ = s.GetBool(), 0;
  };
  constexpr auto kMaskingText = [](Server& server, Setting&) {
    return std::to_string(int{server.MasksSensitiveData()});
  };
  static constexpr Row kRows[] = {
      {"DefaultSSLEnabledCipherSuites", kSetSuites, kSuitesText},
      {"OpenSSLCipherList", kSetSuites, kSuitesText},
      {"MaxConnections", [](Server& server, Setting& s) { return server.SetMaxConnections(s.GetInt()); },
       [](Server& server, Setting&) { return SettingText(server.MaxConnections()); }},
      {"ClientSocketHandle", kReadOnly,
       [](Server& server, Setting& s) {
         return server.TextOfConnection(s, server.GetConnectionSocket(s.index));
       }},
      {"ConnectionUID", kReadOnly,
       [](Server& server, Setting& s) {
         return server.TextOfConnection(s, server.GetConnectionUid(s.index));
       }},
      {"ConnectionList", [](Server&, Setting&) { return 0; },
       [](Server& server, Setting&) { return server.ConnectionList(); }},
      Row::Field<&Server::max_transfer_rate_>("MaxTransferRate"),
      Row::Field<&Server::max_line_length_>("MaxLineLength"),
      Row::Field<&Server::in_buffer_size_>("InBufferSize"),
      Row::Field<&Server::out_buffer_size_>("OutBufferSize"),
      Row::Field<&Server::bind_exclusively_>("BindExclusively"),
      {"ShareLocalPort",
       [](Server& server, Setting& s) { return server.bind_exclusively_ = !s.GetBool(), 0; },
       [](Server& server, Setting&) { return SettingText(!server.bind_exclusively_); }},
      Row::Field<&Server::no_delay_>("TcpNoDelay"),
      {"KeepAliveTime",
       [](Server& server, Setting& s) {
         return server.SetKeepAliveValue(&server.keep_alive_.time, s.GetInt());
       },
       [](Server& server, Setting&) { return SettingText(server.keep_alive_.time); }},
      {"KeepAliveInterval",
       [](Server& server, Setting& s) {
         return server.SetKeepAliveValue(&server.keep_alive_.interval, s.GetInt());
       },
       [](Server& server, Setting&) { return SettingText(server.keep_alive_.interval); }},
      {"KeepAliveProbes", kSetProbes, kProbesText},
      {"KeepAliveRetryCount", kSetProbes, kProbesText},
      {"KeepAlive", [](Server& server, Setting& s) { return server.keep_alive_.on = s.GetBool(), 0; },
       [](Server& server, Setting&) { return std::to_string(int{server.keep_alive_.on}); }},
      Row::Field<&Server::max_receive_time_>("MaxReceiveDataTime"),
      Row::Field<&Server::max_receive_time_>("MaxReadTime"),
      Row::Switch<&Server::linger_>("Linger"),
      Row::Field<&Server::allowed_clients_>("AllowedClients"),
      Row::Field<&Server::denied_clients_>("DeniedClients"),
      Row::Field<&Server::default_connection_timeout_>("DefaultConnectionTimeout"),
      {"MaskSensitiveData", kSetMasking, kMaskingText},
      {"MaskSensitive", kSetMasking, kMaskingText},
      {"IdleTimeout",
       [](Server& server, Setting& s) { return server.SetConnectionIdleTimeout(s.index, s.GetInt()); },
       [](Server& server, Setting& s) {
         return server.TextOfConnection(s, server.GetConnectionIdleTimeout(s.index));
       }},
      Row::Field<&Server::default_idle_timeout_>("DefaultIdleTimeout"),
      Row::Field<&Server::preferred_dh_group_bits_>("PreferredDHGroupBits"),
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  if (auto answer = GetTransportSettings().Config(*this, setting, result)) return *answer;
  return Socket::Config(setting, result);
}

}  // namespace tarn
