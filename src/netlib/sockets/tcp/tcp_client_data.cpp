// TcpClient: its data's way in and out.

#include <algorithm>
#include <string>
#include <utility>

#include "netlib/base/errors.h"
#include "netlib/sockets/tcp/tcp_client.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::SocketError;

// In this loop everything that calls the application may end the connection, or turn its data off.

int TcpClient::OnReadable() {
  in_receive_ = true;
  int result = Receive(ReceiveMode::kNormal);
  in_receive_ = false;
  if (close_pending_) return Disconnect(std::exchange(close_word_, 0));
  OnWatchChanged();
  return result;
}

bool TcpClient::StopsReceiving(ReceiveMode mode) const {
  return (!IsOpen() && mode != ReceiveMode::kBuffered) || !TakesData() || interrupt_requested_;
}

int TcpClient::Receive(ReceiveMode mode) {
  bool has_limit = in_receive_ && max_receive_time_ >= 1;
  uint64_t end = has_limit ? platform::GetTickCount64() + max_receive_time_ : 0;
  last_receive_error_ = 0;
  for (bool more = true;;) {
    ByteView piece;
    bool ends_line = false;
    while (!StopsReceiving(mode) && DeliversData() && NextPiece(&piece, &ends_line))
      (void)Dispatch(piece, ends_line);
    if (StopsReceiving(mode)) {
      if (IsOpen() && TakesData() && HoldsData()) ContinueReading();  // interrupted
      return 0;
    }
    if (mode == ReceiveMode::kNormal && IsEndedByTls()) return OnReceivedEnd(mode);
    if (!more || mode == ReceiveMode::kBuffered || (close_pending_ && mode == ReceiveMode::kNormal)) return 0;
    if (has_limit && platform::GetTickCount64() > end) {
      ContinueReading();
      return 0;
    }
    if (int result = IsSecured() ? ReceiveRecords(mode, &more) : ReceiveOnce(mode, &more)) return result;
  }
}

int TcpClient::ReceiveOnce(ReceiveMode mode, bool* more) {
  std::span<uint8_t> room = line_buffer_.Room();
  if (room.empty()) {  // a line that is too long comes in parts
    ByteView part;
    return line_buffer_.TakePart(&part) ? Dispatch(part, false) : 0;
  }
  int received = 0;
  if (int error = ReceiveBytes(room.data(), static_cast<int>(room.size()), &received))
    return OnReceiveError(error);
  // Less than there was room for: nothing more has arrived, and the next event tells when it has.
  *more = mode == ReceiveMode::kNormal && static_cast<size_t>(received) == room.size();
  ByteView data = room.first(static_cast<size_t>(received));
  if (received > 0) record_.Add(TrafficRecord::Direction::kReceived, data);
  if (received > 0 && tunnel_.IsNegotiating()) {
    *more = false;
    return Dispatch(data, false);
  }
  line_buffer_.Commit(received);
  if (received == 0) return OnReceivedEnd(mode);
  if (mode != ReceiveMode::kNormal) DeliverAll();
  return 0;
}

int TcpClient::OnReceivedEnd(ReceiveMode mode) {
  DeliverAll();
  if (mode != ReceiveMode::kNormal) return 0;
  if (!close_pending_ && HasLastRecords()) {
    has_received_end_ = true;
    return 0;
  }
  in_receive_ = close_pending_ = false;
  return Disconnect(std::exchange(close_word_, 0));
}

int TcpClient::OnReceiveError(int error) {
  last_receive_error_ = error;
  bool is_expected = error == SocketError::kWouldBlock || error == SocketError::kNotASocket ||
                     error == SocketError::kAborted || error == SocketError::kReset;
  if (!is_expected) OnError(error, ("socket error in recv: " + std::to_string(error)).c_str());
  return error;
}

void TcpClient::DeliverAll() {
  ByteView piece;
  bool ends_line = false;
  while (IsOpen() && DeliversData() && NextPiece(&piece, &ends_line)) (void)Dispatch(piece, ends_line);
  if (IsOpen() && DeliversData() && line_buffer_.TakeAll(&piece)) (void)Dispatch(piece, false);
}

int TcpClient::Dispatch(ByteView data, bool ends_line) {
  ArmAfterReceiving();
  return tunnel_.OnData(data, ends_line);
}

int TcpClient::SetAcceptData(bool on) {
  ClearLastError();
  accept_data_ = on;
  if (on && connected_)
    ContinueReading();
  else
    OnWatchChanged();
  return 0;
}

int TcpClient::SetEol(std::string_view eol) {
  ClearLastError();
  line_buffer_.SetEol(eol);
  if (connected_ && HoldsData()) ContinueReading();  // what is there is cut anew
  return 0;
}

int TcpClient::SetMaxLineLength(int length) {
  ClearLastError();
  if (IsOpen())
    return SetError(SocketResult::kMaxLineLengthInUse,
                    "You cannot change MaxLineLength at this time. A connection is in progress.");
  if (length < 1) return SetError(SocketResult::kInvalidValue, "MaxLineLength must be 1 or more.");
  return line_buffer_.Allocate(length);
}

int TcpClient::Send(ByteView data, bool from_application) {
  ClearLastError();
  bytes_sent_ = 0;
  if (!connected_ || (from_application && !tunnel_.IsPassed())) return SocketError::kNotConnected;
  if (data.empty()) return 0;
  if (from_application && (uses_tls_ || IsSecured())) return SendProtected(data);
  const int error = SendBytes(data);
  RecordSent(data);
  return error;
}

void TcpClient::RecordSent(ByteView data) {
  if (bytes_sent_ > 0)
    record_.Add(TrafficRecord::Direction::kSent, data.first(static_cast<size_t>(bytes_sent_)), secrets_);
}

int TcpClient::SendBytes(ByteView data) {
  constexpr size_t kMostAtOnce = 1 << 30;
  int count = static_cast<int>(std::min(data.size(), kMostAtOnce));
  bytes_sent_ = 0;
  int error = platform::Send(socket_, data.data(), count, &bytes_sent_);
  if (error == 0) {
    if (!absolute_timeout_) ArmTimeout();
    if (static_cast<size_t>(bytes_sent_) == data.size()) return 0;
    error = SocketError::kWouldBlock;
  }
  // A broken connection takes everything at once, for ever: nobody would wait any more.
  const bool is_broken = error == SocketError::kReset || error == SocketError::kAborted;
  if (!is_broken) AskAgainFor(SocketEvent::kWrite);
  return error;
}

int TcpClient::SendAll(ByteView data) {
  if (TakeInterrupt()) return SocketResult::kWaitInterrupted;
  if (data.empty()) return 0;
  if (!absolute_timeout_) ArmTimeout();
  int error;
  while ((error = Send(data)) == SocketError::kWouldBlock) {
    data = data.subspan(static_cast<size_t>(bytes_sent_));
    if (!WaitEvents(WaitSlice())) return SocketResult::kWaitInterrupted;
  }
  return error;
}

}  // namespace tarn
