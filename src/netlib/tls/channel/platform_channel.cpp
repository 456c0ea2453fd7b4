#include "netlib/tls/channel/platform_channel.h"

#include <algorithm>
#include <utility>

#include "netlib/base/errors.h"
#include "netlib/tls/base/protocol.h"
#include "netlib/tls/channel/security_library.h"
#include "netlib/tls/channel/status_texts.h"
#include "platform/sockets/sockets.h"

namespace tarn::tls {

using platform::SecurityBuffer;
using platform::SecurityBufferType;
using platform::SecurityCode;
using platform::SecurityStatus;
using platform::SocketError;

namespace {

void Append(std::vector<uint8_t>& to, ByteView bytes) {
  to.insert(to.end(), bytes.begin(), bytes.end());
}

size_t ExtraSize(platform::SecurityBuffers buffers) {
  const auto extra = std::ranges::find(buffers, SecurityBufferType::kExtra, &SecurityBuffer::type);
  return extra != buffers.end() ? extra->size : 0;
}

}  // namespace

PlatformChannel::~PlatformChannel() {
  Release();
}

// Every function of the owner's comes through here. What an ended connection leaves behind goes at the end of the outermost.
template <typename Step>
int PlatformChannel::Run(Step step) {
  if (end_code_ != 0) return end_code_;
  ++calls_;
  try {
    step();
  } catch (const std::bad_alloc&) {
    constexpr char kText[] = "Out of memory. Aborting connection...";
    Fail(Error::kOutOfMemory, kText, kText);
  }
  if (--calls_ == 0 && end_code_ != 0) Release();
  return end_code_;
}

void PlatformChannel::Release() {
  if (table_ != nullptr && context_) table_->delete_context(&context_);
  for (Buffer* buffer : {&input_, &later_input_, &output_, &block_}) *buffer = {};
  used_ = 0;
}

int PlatformChannel::Start() {
  return Run([this] { StartPlatformHandshake(); });
}

int PlatformChannel::ReceiveData(ByteView bytes) {
  if (end_code_ != 0) return end_code_;
  if (is_receiving_) {
    Append(later_input_, bytes);
    return 0;
  }
  is_receiving_ = true;
  const int result = Run([&] {
    if (is_handshaking_)
      Say("Receiving " + std::to_string(bytes.size()) +
          (is_client_ ? " bytes of handshake data." : " handshake bytes through " + ConnectionName() + "."));
    Append(input_, bytes);
    ProcessInput();
    while (end_code_ == 0 && !later_input_.empty()) {
      Append(input_, std::exchange(later_input_, {}));
      ProcessInput();
    }
  });
  is_receiving_ = false;
  return result;
}

void PlatformChannel::ProcessInput() {
  constexpr char kUnreadText[] = "The peer asks, and doesn't read the answers.";
  bool goes_on = true;
  while (goes_on && end_code_ == 0 && !is_closed_by_peer_) {
    goes_on = is_handshaking_ ? PlatformHandshake() : PlatformDecrypt();
    if (output_.size() > kTlsMostOutput) Fail(TlsResult::kHandshakeFailed, kUnreadText, kUnreadText);
  }
  if (is_closed_by_peer_) {  // what follows is no part of the channel
    const Buffer rest(input_.begin() + static_cast<ptrdiff_t>(used_), input_.end());
    used_ = input_.size();
    if (passes_plain_text_ && end_code_ == 0 && !rest.empty()) owner_.OnTlsPlaintext(rest);
  }
  input_.erase(input_.begin(), input_.begin() + static_cast<ptrdiff_t>(used_));
  used_ = 0;
}

bool PlatformChannel::PlatformDecrypt() {
  const auto size = static_cast<uint32_t>(input_.size() - used_);
  SecurityBuffer buffers[4] = {{size, SecurityBufferType::kData, input_.data() + used_}, {}, {}, {}};
  const SecurityStatus status = table_->decrypt_message(context_, platform::SecurityBuffers(buffers));
  if (status == SecurityCode::kIncompleteMessage) return false;
  const size_t rest = ExtraSize(buffers);
  if (status == SecurityCode::kContextExpired) return OnPeerClosed(rest);
  if (status == SecurityCode::kRenegotiate) return OnRenegotiationRequest(rest);
  if (status != SecurityCode::kOk) {
    (void)PlatformStep({});  // the alert
    const std::string text =
        is_client_ ? "error decrypting data (error " + HexText(status) + ")"
                   : "Error decrypting data from " + ConnectionName() + " (code " + HexText(status) + ").";
    Fail(TlsResult::kDecryptionFailed, text, text);
    return false;
  }
  used_ = input_.size() - rest;
  // Before the handshake's own messages come data that are the application's all the same.
  const ByteView data(static_cast<const uint8_t*>(buffers[0].data), buffers[0].size);
  if (!data.empty())
    owner_.OnTlsPlaintext(data);
  else if (!is_closed_by_us_)
    SendAnswer();
  return rest > 0;
}

// A record without data may have been a question that the platform answers by itself, such as one for new keys.
void PlatformChannel::SendAnswer() {
  (void)PlatformStep({});
  SendRaw();
}

bool PlatformChannel::OnPeerClosed(size_t rest) {
  used_ = input_.size() - rest;
  is_closed_by_peer_ = true;
  is_handshaking_ = false;
  Say(is_client_ ? "Server signaled end of session." : "Client signaled end of session.");
  if (end_code_ == 0) (void)SendCloseNotify();
  return false;
}

bool PlatformChannel::OnRenegotiationRequest(size_t rest) {
  if (settings.allow_renegotiation) {
    is_handshaking_ = true;
    is_judged_ = false;
    return true;
  }
  used_ = input_.size() - rest;
  Say("Renegotiate is disabled. Send NO_RENEGOTIATION alert message.");
  if (end_code_ == 0) PlatformSendAlert(TlsAlertLevel::kWarning, TlsAlert::kNoRenegotiation);
  return rest > 0;
}

int PlatformChannel::Send(ByteView data, size_t* sent) {
  *sent = 0;
  if (end_code_ != 0) return end_code_;
  if (!is_established_ || is_closed_by_us_ || is_closed_by_peer_) return SocketError::kNotConnected;
  if (is_handshaking_) return SocketError::kWouldBlock;
  if (int error = Run([&] { PlatformEncrypt(data, sent); })) return error;
  return *sent < data.size() ? static_cast<int>(SocketError::kWouldBlock) : 0;
}

// Several messages leave together: a call of the system costs as much as encrypting one.
void PlatformChannel::PlatformEncrypt(ByteView data, size_t* sent) {
  constexpr size_t kMostMessages = 4;
  const size_t messages = std::min(kMostMessages, data.size() / maximum_message_size_ + 1);
  if (block_.size() < messages * MessageRoom()) block_.resize(messages * MessageRoom());
  SendRaw();
  while (end_code_ == 0 && output_.empty() && *sent < data.size()) {
    size_t filled = 0;
    while (*sent < data.size() && filled + MessageRoom() <= block_.size()) {
      const ByteView part = data.subspan(*sent, std::min<size_t>(maximum_message_size_, data.size() - *sent));
      const SecurityStatus status = EncryptOne(part, &filled);
      if (status != SecurityCode::kOk) {
        const std::string text = "error encrypting data " + HexText(status) + ".";
        Fail(TlsResult::kEncryptionFailed, text, text);
        return;
      }
      *sent += part.size();
    }
    SendBytes(ByteView(block_).first(filled));
  }
}

SecurityStatus PlatformChannel::EncryptOne(ByteView data, size_t* filled) {
  const auto size = static_cast<uint32_t>(data.size());
  uint8_t* const header = block_.data() + *filled;
  uint8_t* const message = header + header_size_;
  std::copy(data.begin(), data.end(), message);
  SecurityBuffer buffers[4] = {{header_size_, SecurityBufferType::kStreamHeader, header},
                               {size, SecurityBufferType::kData, message},
                               {trailer_size_, SecurityBufferType::kStreamTrailer, message + size},
                               {}};
  const SecurityStatus status = table_->encrypt_message(context_, platform::SecurityBuffers(buffers));
  *filled += header_size_ + size + buffers[2].size;
  return status;
}

int PlatformChannel::Flush() {
  return Run([this] { SendRaw(); });
}

int PlatformChannel::SendCloseNotify() {
  if (is_closed_by_us_ || !context_) return end_code_;
  return Run([this] { PlatformShutdown(); });
}

int PlatformChannel::StopTls() {
  passes_plain_text_ = true;
  return SendCloseNotify();
}

void PlatformChannel::Abandon() {
  if (end_code_ == 0) end_code_ = SocketError::kNotConnected;
  is_silent_ = true;
  if (calls_ == 0) Release();
}

void PlatformChannel::PlatformShutdown() {
  is_closed_by_us_ = true;
  ApplyControlToken({platform::ChannelControl::kShutdown});
}

void PlatformChannel::PlatformSendAlert(uint32_t level, uint32_t number) {
  ApplyControlToken({platform::ChannelControl::kAlert, level, number});
}

void PlatformChannel::ApplyControlToken(std::initializer_list<uint32_t> words) {
  if (is_stepping_) return;
  SecurityBuffer token{static_cast<uint32_t>(words.size() * sizeof(uint32_t)), SecurityBufferType::kToken,
                       const_cast<uint32_t*>(words.begin())};
  if (table_->apply_control_token(context_, {&token, 1}) != SecurityCode::kOk) return;
  SendAnswer();
}

// What the owner doesn't take stays in front of whatever is written later.
void PlatformChannel::SendRaw() {
  if (output_.empty() || is_sending_) return;
  Buffer bytes = std::exchange(output_, {});
  const size_t taken = Offer(bytes);
  if (taken == bytes.size()) return;
  bytes.erase(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(taken));
  Append(bytes, output_);
  output_ = std::move(bytes);
}

void PlatformChannel::SendBytes(ByteView bytes) {
  if (is_sending_) return Append(output_, bytes);
  const ByteView rest = bytes.subspan(Offer(bytes));
  output_.insert(output_.begin(), rest.begin(), rest.end());
}

size_t PlatformChannel::Offer(ByteView bytes) {
  if (is_silent_) return bytes.size();
  size_t taken = 0;
  is_sending_ = true;
  const int error = owner_.SendTlsBytes(bytes, &taken);
  is_sending_ = false;
  if (error == SocketError::kWouldBlock) return taken;
  if (error != 0) Fail(error, {}, {});
  return bytes.size();
}

void PlatformChannel::Say(const std::string& text) {
  if (!is_silent_) owner_.OnTlsStatus(text.c_str());
}

int PlatformChannel::Fail(int code, const std::string& reason, const std::string& warning) {
  if (end_code_ != 0) return end_code_;
  end_code_ = code;
  SendRaw();
  if (!is_silent_ && !warning.empty()) owner_.OnTlsError(code, warning.c_str());
  if (!is_silent_ && !reason.empty()) owner_.SetTlsError(code, reason.c_str());
  return end_code_;
}

std::string PlatformChannel::ConnectionName() const {
  return "connection #" + std::to_string(platform_settings.connection_id);
}

}  // namespace tarn::tls
