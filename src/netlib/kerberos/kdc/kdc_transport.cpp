#include "netlib/kerberos/kdc/kdc_transport.h"

#include <utility>

#include "netlib/base/bytes/endian.h"
#include "netlib/kerberos/base/errors.h"

namespace tarn {

namespace {

constexpr size_t kLength = 4;

}  // namespace

KerberosTcpChannel::KerberosTcpChannel(ReplyHandler on_reply, std::function<bool()> goes_on)
    : on_reply_(std::move(on_reply)), goes_on_(std::move(goes_on)) {
  (void)ResetConnectionState();
  absolute_timeout_ = true;  // else a byte now and then would keep a request waiting for ever
}

int KerberosTcpChannel::SendFramed(ByteView message, const Kdc& kdc) {
  if (message.empty()) return 0;
  uint8_t length[kLength];
  StoreBig(length, static_cast<uint32_t>(message.size()));
  if (int error = request_.Assign(length)) return error;
  if (int error = request_.AppendBytes(message)) return error;
  is_repeated_ = false;
  failure_ = 0;
  if (IsConnected()) WaitEvents(0);  // the other side may have left meanwhile
  const bool is_same = kdc.address == GetRemoteAddress() && kdc.port == GetRemotePort();
  kdc_ = kdc;
  if (!IsConnected() || !is_same)
    if (int error = ConnectToKdc()) return error;
  return SendRequest();
}

int KerberosTcpChannel::ConnectToKdc() {
  constexpr int kTimeout = 60;
  if (IsOpen()) (void)SetConnected(false);
  received_.Clear();
  if (int error = SetRemoteHost(kdc_.address.c_str())) return error;
  if (int error = SetRemotePort(kdc_.port)) return error;
  SetTimeout(kTimeout);
  if (int error = SetConnected(true)) return error;
  return SetTimeout(kdc_.timeout);
}

int KerberosTcpChannel::SendRequest() {
  ArmTimeout();
  is_answered_ = false;
  return SendData(request_);
}

void KerberosTcpChannel::EndRequest() {
  received_.Clear();
  if (!std::exchange(is_answered_, true) && IsOpen()) (void)SetConnected(false);
}

bool KerberosTcpChannel::WaitEvents(int milliseconds) {
  if (!goes_on_()) Interrupt();
  return TransferClient::WaitEvents(milliseconds);
}

int KerberosTcpChannel::Wait() {
  if (IsConnected()) {
    const bool goes_on = WaitEvents(WaitSlice());
    if (failure_ != 0) return failure_;
    return goes_on ? 0 : SocketResult::kWaitInterrupted;
  }
  if (std::exchange(is_repeated_, true)) return SetError(SocketResult::kWaitInterrupted, "Peer disconnected");
  if (int error = ConnectToKdc()) return error;
  return SendRequest();
}

int KerberosTcpChannel::OnDataIn(ByteView data, bool) {
  constexpr uint32_t kLongestReply = 1 << 20;
  if (int error = received_.AppendBytes(data)) return failure_ = error;
  const ByteView received = received_;
  if (received.size() < kLength) return 0;
  const uint32_t length = LoadBig<uint32_t>(received.data());
  if (length > kLongestReply) {
    failure_ = SetError(KerberosError::kBadReply, "Error response");
    return ConnectSocket(false);
  }
  if (received.size() < kLength + length) return 0;
  const String reply(received_.View().substr(kLength, length));
  received_.DeleteFront(static_cast<int>(kLength + length));
  is_answered_ = true;
  on_reply_(reply);
  return 0;
}

}  // namespace tarn
