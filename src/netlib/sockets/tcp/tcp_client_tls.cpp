// TcpClient: what changes on its connection with transport security, for clients and a server's connections alike.

#include <algorithm>
#include <array>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn {

using platform::SocketError;

TransportSecurity& TcpClient::Security() {
  if (security_ == nullptr) security_ = MakeSecurity();
  return *security_;
}

TransportSettings& TcpClient::GetTransportSettings() {
  if (transport_settings_ == nullptr)
    transport_settings_ = std::make_unique<TransportSettings>(DefaultTransportSettings());
  return *transport_settings_;
}

TransportOptions TcpClient::GetTransportOptions() {
  return {.security = security_settings_,
          .transport = GetTransportSettings(),
          .certificate = certificate_,
          .server_name = remote_host_,
          .accepted_certificate = accepted_certificate_,
          .accepts_by_default = accepts_by_default_};
}

int TcpClient::AcceptCertificate(const CertificateChoice& choice) {
  return ReadCertificate(*this, choice, &accepted_certificate_);
}

int TcpClient::SelectCertificate(std::string_view subject) {
  CertificateChoice choice;
  choice.subject = subject;
  return AcceptCertificate(choice);
}

void TcpClient::CopyTlsSession(TcpClient& other) {
  if (other.security_ == nullptr) return;
  Security().CopySessionFrom(*other.security_);
  security_settings_.reuse_session = true;
}

platform::CryptoHandle TcpClient::GetCertificateContext() {
  return Security().CertificateContext();
}

int TcpClient::StartTls() {
  line_buffer_.Clear();  // what came in the clear belongs to nobody
  plaintext_.clear();
  plaintext_start_ = 0;
  record_error_ = 0;
  // Records leave whole. Else a short one, such as the last, would wait until the one before has been acknowledged.
  (void)platform::SetSocketOption(socket_, platform::SocketOption::kNoDelay, 1);
  uses_tls_ = is_secured_ = true;
  was_established_ = false;
  return Security().Start();
}

void TcpClient::OnTlsFailed(int code, const char*) {
  Disconnect(EventWord(0, code));
}

int TcpClient::ReceiveRecords(ReceiveMode mode, bool* more) {
  constexpr size_t kTwoRecords = 0x8400;  // each call of the system costs more than copying them
  std::array<uint8_t, kTwoRecords> room;
  int received = 0;
  if (int error = ReceiveBytes(room.data(), static_cast<int>(room.size()), &received))
    return OnReceiveError(error);
  *more = mode == ReceiveMode::kNormal && static_cast<size_t>(received) == room.size();
  if (received == 0) return OnReceivedEnd(mode);
  ArmAfterReceiving();
  security_->Receive(ByteView(room).first(static_cast<size_t>(received)));
  if (mode != ReceiveMode::kNormal) DeliverAll();
  return 0;
}

void TcpClient::OnTlsPlaintext(ByteView data) {
  record_.Add(TrafficRecord::Direction::kReceived, data);
  const auto delivers = [this] { return IsOpen() && DeliversData() && !interrupt_requested_; };
  if (line_buffer_.Eol().empty() && !HoldsData()) {  // nobody waits for the end of a line
    while (!data.empty() && delivers()) {
      const ByteView piece = data.first(std::min(data.size(), static_cast<size_t>(line_buffer_.Capacity())));
      data = data.subspan(piece.size());
      (void)Dispatch(piece, true);
    }
    if (!IsSecured()) return;
  }
  plaintext_.erase(0, std::exchange(plaintext_start_, 0));
  plaintext_ += TextOf(data);
  ByteView piece;
  bool ends_line = false;
  while (delivers() && NextPiece(&piece, &ends_line)) (void)Dispatch(piece, ends_line);
}

// A line, or under transport security a part of one that nearly fills the buffer. False when more has to come first.
bool TcpClient::NextPiece(ByteView* piece, bool* ends_line) {
  constexpr int kLeastRoom = 256;
  for (;;) {
    *ends_line = line_buffer_.NextLine(piece);
    if (*ends_line) return true;
    if (plaintext_.empty()) break;
    const std::span<uint8_t> room = line_buffer_.Room();
    if (room.empty()) return line_buffer_.TakePart(piece);
    const size_t moved = std::min(room.size(), plaintext_.size() - plaintext_start_);
    std::copy_n(plaintext_.begin() + static_cast<ptrdiff_t>(plaintext_start_), moved, room.begin());
    line_buffer_.Commit(static_cast<int>(moved));
    plaintext_start_ += moved;
    if (plaintext_start_ == plaintext_.size()) {
      plaintext_.clear();
      plaintext_start_ = 0;
    }
  }
  const int held = line_buffer_.Count();
  const bool is_nearly_full = line_buffer_.Capacity() - held < kLeastRoom;
  return IsSecured() && is_nearly_full && held > static_cast<int>(line_buffer_.Eol().size()) &&
         line_buffer_.TakePart(piece);
}

// The other side has said goodbye, and everything has gone in both directions.
bool TcpClient::IsEndedByTls() const {
  return uses_tls_ && IsSecured() && security_->IsEndSigned() && (DeliversData() || !HoldsData()) &&
         (!security_->HasOutput() || record_error_ != 0);
}

// Who has said everything may still read. The system sends on behind a closed socket, but has no records.
bool TcpClient::HasLastRecords() {
  return linger_ && uses_tls_ && IsSecured() && was_established_ && !SendCloseNotify();
}

// A connection that fails here can still be read to its end: what the other side said before it left is the application's.
int TcpClient::SendRecords(ByteView records, size_t* taken) {
  if (record_error_ == 0) record_error_ = SendBytes(records);
  *taken = static_cast<size_t>(bytes_sent_);
  if (record_error_ == SocketError::kWouldBlock) {
    record_error_ = 0;
    return SocketError::kWouldBlock;
  }
  if (record_error_ == 0) return 0;
  *taken = 0;
  return SocketError::kWouldBlock;
}

bool TcpClient::FlushRecords() {
  if (IsSecured() && record_error_ == 0) security_->Flush();
  return !IsSecured() || record_error_ != 0 || !security_->HasOutput();
}

// While a handshake runs, or records that wait have to leave, only what this side sends makes the time begin anew: a peer
// could spend a byte a second for ever.
void TcpClient::ArmAfterReceiving() {
  const bool counts = !IsSecured() || (was_established_ && !is_draining_);
  if (!absolute_timeout_ && counts) ArmTimeout();
}

int TcpClient::DrainRecords() {
  if (!absolute_timeout_) ArmTimeout();
  is_draining_ = true;
  bool goes_on = true;
  while (goes_on && !FlushRecords()) goes_on = WaitEvents(WaitSlice());
  is_draining_ = false;
  return goes_on ? 0 : static_cast<int>(SocketResult::kWaitInterrupted);
}

bool TcpClient::SendCloseNotify() {
  if (IsSecured()) security_->SendCloseNotify();
  return FlushRecords();
}

int TcpClient::SendProtected(ByteView data) {
  if (!IsSecured()) return SocketError::kNotConnected;
  if (record_error_ != 0) return record_error_;
  size_t taken = 0;
  int error = 0;
  if (uses_tls_) {
    error = security_->Send(data, &taken);
    bytes_sent_ = static_cast<int>(taken);
  } else {  // the application has stopped it, but records may still wait
    const bool is_flushed = FlushRecords();
    bytes_sent_ = 0;
    error = is_flushed ? SendBytes(data) : static_cast<int>(SocketError::kWouldBlock);
  }
  RecordSent(data);
  return record_error_ != 0 ? record_error_ : error;
}

int TcpClient::OnWritable() {
  if (!FlushRecords() || !IsSecured()) return 0;
  if ((has_received_end_ || IsEndedByTls()) && !in_receive_) return Disconnect(0);
  return IsConnected() ? OnReadyToSend() : 0;
}

}  // namespace tarn
