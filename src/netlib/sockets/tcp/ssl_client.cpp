#include "netlib/sockets/tcp/ssl_client.h"

namespace tarn {

int SslClient::Connect(bool connect, int code) {
  return connect || code == 0 ? ConnectSocket(connect) : Disconnect(EventWord(0, code));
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

int SslClient::OnConnected(int code) {
  OnConnectionStatus(code ? "Remote host connection failed." : "Remote host connection complete.", code);
  return FireConnected(code, Describe(code).c_str());
}

int SslClient::OnDisconnected(int code) {
  OnConnectionStatus("Remote host disconnected.", code);
  return FireDisconnected(code, Describe(code).c_str());
}

int SslClient::OnConnectionStatus(const char* text, int code) {
  return FireConnectionStatus(text, code, Describe(code).c_str());
}

}  // namespace tarn
