#include "netlib/sockets/tcp/transfer_client.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/component/setting_table.h"
#include "netlib/sockets/auth_provider.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::SocketError;

namespace {

// For a line of a log: control characters and what isn't ASCII as numbers.
std::string Printable(const std::string& text) {
  std::string printable;
  for (char c : text) {
    auto byte = static_cast<uint8_t>(c);
    char number[8];
    snprintf(number, sizeof number, "0x%x", byte);
    bool is_plain = (byte >= ' ' && byte < 0x80) || c == '\r' || c == '\n';
    is_plain ? printable += c : printable += number;
  }
  return printable;
}

}  // namespace

int TransferClient::Config(ConfigSetting& setting, const char** result) {
  using Client = TransferClient;
  using Row = SettingRow<Client>;
  constexpr auto kMasking = [](Client& client, const ConfigSetting&) {
    return std::to_string(int{client.MasksSensitiveData()});
  };
  static constexpr Row kRows[] = {
      Row::Switch<&Client::uses_extended_dst_>("UseExtendedDST"),
      Row::Field<&Client::closes_stream_after_transfer_>("CloseStreamAfterTransfer"),
      Row::Field<&Client::connection_timeout_>("ConnectionTimeout"),
      Row::ReadOnly<&Client::piece_>("TransferText"),
      Row::Field<&Client::alpn_extension_>("ALPNExtension"),
      {"MaskSensitiveData", Row::SetField<&Client::masks_sensitive_data_>, kMasking},
      {"MaskSensitive", Row::SetField<&Client::masks_sensitive_data_>, kMasking},
      Row::Switch<&Client::uses_ntlm_v2_>("UseNTLMV2"),
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  return SslClient::Config(setting, result);
}

int TransferClient::SetConnected(bool connect) {
  if (connect && (start_mode_ == TlsStart::kExplicit || start_mode_ == TlsStart::kNone))
    if (int error = SetSslLineMode(false)) return error;
  if (!connect || (GetTimeout() == 0 && connection_timeout_ == 0)) return Connect(connect);
  if (int error = ConnectAndWait()) return error;
  return AcceptData(true);
}

int TransferClient::ConnectAndWait() {
  interrupt_requested_ = false;
  return GoOnConnecting();
}

int TransferClient::GoOnConnecting() {
  if (IsConnected()) return 0;
  received_.clear();
  is_new_ = false;
  connect_error_ = 0;
  SetAcceptData(false);  // what a server says first waits for who reads it
  if (int error = Connect(true)) return error;

  int timeout = GetTimeout();
  uint64_t deadline = deadline_;
  if (connection_timeout_ >= 1) SetTimeout(connection_timeout_);
  if (GetTimeout() != 0) ArmTimeout();
  int result = WaitUntilConnected();
  if (connection_timeout_ >= 1) {
    SetTimeout(timeout);
    if (absolute_timeout_) deadline_ = deadline;
  }
  if (result == 0) return AcceptData(true);
  std::string text = LastErrorText();
  Connect(false);
  return text.empty() ? result : SetError(result, text.c_str());
}

int TransferClient::WaitUntilConnected() {
  while (!IsConnected() && connect_error_ == 0) {
    if (!IsOpen()) return SetError(SocketResult::kPeerLeftHandshake, "Peer disconnected");
    if (int error = WaitOnce()) return error;
  }
  return connect_error_ == 0 ? 0 : SetError(connect_error_, connect_error_text_.c_str());
}

int TransferClient::StartTlsAndWait() {
  const int timeout = GetTimeout();
  interrupt_requested_ = false;
  received_.clear();
  connect_error_ = 0;
  int result = StartSslNegotiation();
  if (result == 0) result = WaitUntilConnected();
  if (result == 0) return AcceptData(true);
  const std::string text = LastErrorText();
  Connect(false);
  SetTimeout(timeout, false);
  return text.empty() ? result : SetError(result, text.c_str());
}

int TransferClient::Disconnect() {
  interrupt_requested_ = false;
  if (!IsConnected()) return 0;
  if (int error = DrainPendingOutput()) return error;
  if (int error = Connect(false)) return error;
  return WaitForDisconnect();
}

int TransferClient::SetRemotePort(int port) {
  if (IsConnected()) {
    if (port == GetRemotePort()) return 0;
    Connect(false);
  }
  return SslClient::SetRemotePort(port);
}

int TransferClient::AcceptData(bool on) {
  return SetAcceptData(on);
}

int TransferClient::SendAll(ByteView data, bool fires_progress, bool chunked) {
  if (TakeInterrupt()) return SocketResult::kWaitInterrupted;
  if (data.empty()) return 0;
  if (chunked)
    if (int error = WriteChunkPrefix(static_cast<int>(data.size()))) return error;
  if (!absolute_timeout_) ArmTimeout();
  // The system would take megabytes at once, whatever the limit.
  constexpr int64_t kPartsPerSecond = 10;
  size_t most =
      max_transfer_rate_ >= 1 ? static_cast<size_t>(max_transfer_rate_ / kPartsPerSecond + 1) : data.size();
  for (int64_t sent = 0;;) {
    if (int error = ThrottleSend()) return error;
    ByteView rest = data.subspan(static_cast<size_t>(sent));
    int error = Send(rest.first(std::min(rest.size(), most)));
    sent += BytesSent();
    rate_bytes_ += BytesSent();
    if (static_cast<size_t>(sent) == data.size()) return chunked ? WriteChunkSuffix() : 0;
    if (error == 0) continue;
    if (error != SocketError::kWouldBlock) return error;
    if (int stop = WaitOnce()) return stop;
    if (fires_progress)
      if (int stop = OnSendProgress(sent)) return stop;
  }
}

int TransferClient::SendInPieces(ByteView data, int piece_size, bool chunked) {
  size_t size = static_cast<size_t>(std::max(piece_size, 1));
  for (size_t start = 0; start < data.size(); start += size) {
    ByteView piece = data.subspan(start, std::min(size, data.size() - start));
    piece_.assign(piece.begin(), piece.end());
    if (int error = SendAll(piece, false, chunked)) return error;
    if (int stop = OnSendProgress(static_cast<int64_t>(start + piece.size()))) return stop;
  }
  return 0;
}

int TransferClient::SendData(ByteView data) {
  transferring_ = false;
  if (GetTimeout() == 0) return Send(data);
  int error = SendAll(data, true);
  if (!single_line_mode_) AcceptData(true);
  return error;
}

// The rate is taken over a minute at most.
int64_t TransferClient::CurrentSendRate() {
  constexpr uint64_t kWindow = 60'000;
  uint64_t now = platform::GetTickCount64();
  if (now - rate_started_ > kWindow) {
    rate_started_ = now;
    rate_bytes_ = 0;
  }
  if (max_transfer_rate_ < 1) return -1;
  return rate_bytes_ * 1000 / std::max<int64_t>(static_cast<int64_t>(now - rate_started_), 1);
}

int TransferClient::ThrottleSend() {
  while (CurrentSendRate() > max_transfer_rate_ && max_transfer_rate_ >= 1)
    if (int stop = WaitOnce()) return stop;
  return 0;
}

int TransferClient::WaitForTransferEnd() {
  if (!is_new_) received_.clear();
  transferring_ =
      !(is_new_ && is_complete_);  // the answer may have come while the request was still being sent
  AcceptData(true);
  while (transferring_) {
    int stop = WaitOnce();
    if (!transferring_) break;
    if (stop != 0 || !IsConnected()) return SocketResult::kWaitInterrupted;
  }
  is_new_ = false;
  if (!absolute_timeout_) ArmTimeout();
  return 0;
}

int TransferClient::WaitForDisconnect() {
  if (!IsConnected()) return 0;
  end_code_ = 0;
  while (IsConnected() && end_code_ == 0)
    if (int stop = WaitOnce()) return stop;
  return end_code_;
}

int TransferClient::OnConnected(int code) {
  int result = SslClient::OnConnected(code);
  connect_error_ = code;
  connect_error_text_ = code ? LastErrorText() : "";
  return result;
}

int TransferClient::OnDisconnected(int code) {
  end_code_ = code;
  CloseLocalFile();
  return SslClient::OnDisconnected(code);
}

int TransferClient::OnDataIn(ByteView data, bool ends_transfer) {
  if (!std::exchange(is_new_, true)) received_.clear();
  is_complete_ = ends_transfer;
  received_.append(data.begin(), data.end());
  if (ends_transfer) {
    transferring_ = false;
    if (single_line_mode_) AcceptData(false);
  }
  return 0;
}

LoginSettings TransferClient::GetLoginSettings() const {
  LoginSettings settings = SslClient::GetLoginSettings();
  settings.uses_ntlm_v2 = uses_ntlm_v2_;
  settings.masks_secrets = MasksSensitiveData();
  return settings;
}

TransportOptions TransferClient::GetTransportOptions() {
  TransportOptions options = SslClient::GetTransportOptions();
  options.alpn_protocols = alpn_extension_;
  return options;
}

int TransferClient::CloseLocalFile() {
  if (local_file_.IsOpen()) local_file_.Close();
  return 0;
}

int TransferClient::LogAt(int level, const char* text, const char* type) {
  if (ShownLogLevel() >= level) Log(level, text, type);
  return 0;
}

int TransferClient::OnFirewallData(ByteView data, bool) {
  if (ShownLogLevel() >= 1) LogInfo(Printable(std::string(TextOf(data))).c_str(), "FirewallResponse");
  return 0;
}

int TransferClient::SendRaw(ByteView data) {
  if (ShownLogLevel() >= 1) LogInfo(Printable(MaskedText(data, secrets_)).c_str(), "FirewallRequest");
  return SslClient::SendRaw(data);
}

}  // namespace tarn
