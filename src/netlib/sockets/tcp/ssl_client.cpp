#include "netlib/sockets/tcp/ssl_client.h"

#include <utility>

#include "netlib/base/component/setting_table.h"

namespace tarn {

using platform::SocketError;

int SslClient::Config(ConfigSetting& setting, const char** result) {
  static constexpr SettingRow<SslClient> kRows[] = {
      SettingRow<SslClient>::Field<&SslClient::parses_server_certificate_>("ParseSSLServerCert"),
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  return TcpClient::Config(setting, result);
}

int SslClient::Connect(bool connect, int code) {
  if (connect) {
    if (uses_tls_ && !IsOpen()) {
      if (int error = Security().CheckSettings()) return error;
      FireSslStatus("Attempting to connect to server.");
    }
    return ConnectSocket(true);
  }
  if (code != 0 && IsSecured() && !was_established_) {
    (void)SendCloseNotify();
    return EndHandshake(code, "");
  }
  if (code != 0) return Disconnect(EventWord(0, code));
  if (!IsSecured()) return ConnectSocket(false);
  if (linger_ && was_established_ && (!FlushRecords() || !SendCloseNotify()))
    return SetError(SocketError::kWouldBlock,
                    "Operation would block (to force disconnection, set Linger to FALSE).");
  gives_up_ = !was_established_;
  const int result = ConnectSocket(false);
  gives_up_ = false;
  return result;
}

int SslClient::Close() {
  const int result = TcpClient::Close();
  uses_tls_ = connects_with_tls_;
  return result;
}

int SslClient::SetSslLineMode(bool on) {
  connects_with_tls_ = on;
  if (!IsOpen()) uses_tls_ = on;
  return 0;
}

int SslClient::StartSslNegotiation() {
  if (!connected_ || IsSecured()) return SocketError::kNotConnected;
  if (int error = Security().CheckSettings()) return error;
  const int error = StartTls();
  if (error == 0 || !IsSecured()) return error;
  const std::string reason = LastErrorText();
  Close();
  return SetError(error, reason.c_str());
}

int SslClient::StopSsl() {
  if (!std::exchange(uses_tls_, false) || !IsSecured()) return 0;
  if (shuts_down_tls_gracefully_) {
    security_->Stop();
  } else {
    security_->Abandon();
    is_secured_ = false;
  }
  return 0;
}

int SslClient::DrainPendingOutput() {
  return GetTimeout() != 0 ? DrainRecords() : 0;
}

TransportOptions SslClient::GetTransportOptions() {
  TransportOptions options = TcpClient::GetTransportOptions();
  options.parses_server_certificate = parses_server_certificate_;
  return options;
}

int SslClient::ResetConnectionState() {
  constexpr int kTimeout = 60;
  line_buffer_.SetSplitCrLf(false);
  return SetTimeout(kTimeout);
}

std::string SslClient::Describe(int code) {
  if (code == 0) return "OK";
  if (*LastErrorText() == 0) FormatNetworkError(code);
  return LastErrorText();
}

int SslClient::OnSocketConnected(int code) {
  OnConnectionStatus(code ? "Remote host connection failed." : "Remote host connection complete.", code);
  if (!uses_tls_) return OnConnected(code);
  if (code != 0) {
    OnConnectionStatus("Connection to host failed.", code);
    return OnConnected(code);
  }
  if (!IsOpen()) return 0;
  const int error = StartTls();
  if (error == 0 || !IsSecured()) return error;  // what happened to the handshake itself was told
  const std::string reason = LastErrorText();
  Close();
  SetError(error, reason.c_str());
  return OnConnected(error);
}

int SslClient::OnConnected(int code) {
  return FireConnected(code, Describe(code).c_str());
}

void SslClient::OnTlsHandshakeDone() {
  TcpClient::OnTlsHandshakeDone();
  OnConnectionStatus("SSL handshake complete.", 0);
  OnConnected(0);
  if (IsConnected()) OnReadyToSend();
}

// The application was told of the error itself. It learns of a connection that never came up only that.
void SslClient::OnTlsFailed(int code, const char* text) {
  const std::string reason = text;
  if (was_established_) {
    failure_text_ = reason;
    Disconnect(EventWord(0, code));
    return;
  }
  EndHandshake(SocketResult::kPeerLeftHandshake, reason);
}

// Without a reason the code has to say it.
int SslClient::EndHandshake(int code, const std::string& reason) {
  Close();
  SetError(code, reason.c_str());
  OnConnectionStatus("SSL handshake failed.", code);
  return OnConnected(code);
}

int SslClient::OnSocketDisconnected(int code) {
  if (!failure_text_.empty()) SetError(code, std::exchange(failure_text_, {}).c_str());
  OnConnectionStatus("Remote host disconnected.", code);
  if (!IsSecured()) return OnDisconnected(code);
  if (was_established_ || gives_up_) {
    OnConnectionStatus("SSL connection terminated.", code);
    return OnDisconnected(code);
  }
  constexpr int kNoStatus = -1;  // the handshake has none of its own
  const char* text = "Server disconnected before handshake completion [-1].";
  SetError(SocketResult::kPeerLeftHandshake, text);
  OnError(SocketResult::kPeerLeftHandshake, text);
  OnConnectionStatus("SSL handshake failed.", kNoStatus);
  SetError(SocketResult::kPeerLeftHandshake, text);
  return OnConnected(SocketResult::kPeerLeftHandshake);
}

int SslClient::OnDisconnected(int code) {
  return FireDisconnected(code, Describe(code).c_str());
}

int SslClient::OnConnectionStatus(const char* text, int code) {
  return FireConnectionStatus(text, code, Describe(code).c_str());
}

}  // namespace tarn
