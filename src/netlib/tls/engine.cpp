/*
 * Drives one TLS connection: takes in the owner's calls, hands back bytes and events, and guards
 * the order between them. The owner's calls that do work go through Run, which refuses them after
 * a failure, turns a failed allocation into a code and sends what has gathered in output_. The
 * owner may call in again from its own callbacks, so calls_, is_receiving_ and is_sending_ keep
 * nested calls from sending or handling bytes out of order.
 */
#include "netlib/tls/engine.h"

#include <chrono>

#include "netlib/base/errors.h"
#include "netlib/tls/base/wire.h"
#include "netlib/tls/handshake.h"
#include "platform/sockets/sockets.h"

namespace tarn::tls {

using platform::SocketError;

// Wall-clock time in milliseconds, which can jump when the system's clock is set. KeepSession
// passes it to the cache.
int64_t TlsOwner::Now() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

TlsEngine::TlsEngine(TlsOwner& owner, Role role) : is_client(role == kClient), owner_(owner) {
  current.is_client = pending.is_client = progress.is_client = is_client;
}

TlsEngine::~TlsEngine() = default;

// Every function of the owner's comes through here. Whatever it wrote leaves at the end of the outermost one, and only
// then goes what a failed connection leaves behind: the functions on the way back may still look at it.
template <typename Step>
int TlsEngine::Run(Step step) {
  if (end_code_ != 0) return end_code_;
  ++calls_;
  int error;
  try {
    error = step();
    // A nested call leaves its output to the outermost one, so several messages written by one
    // step go out together.
    if (error == 0 && calls_ == 1) error = SendRaw();
  } catch (const std::bad_alloc&) {
    error = Error::kOutOfMemory;
  }
  if (error != 0) Fail(TlsAlert::kInternalError, error);
  if (--calls_ == 0 && end_code_ != 0) Wipe();
  return end_code_;
}

int TlsEngine::Start() {
  return Run([this] {
    phase_ = kNegotiating;
    if (!is_client) {
      progress.state = TlsHandshakeState::kClientHello;
      return PrepareTicketKey();
    }
    FireSSLStatus("Socket connection established.");
    return SendClientHello(*this);
  });
}

int TlsEngine::ReceiveData(ByteView bytes) {
  // The owner delivered more from inside a callback. The bytes are copied and wait for the loop
  // below, because the record at hand isn't finished.
  if (is_receiving_) return Run([&] { return later_input_.AppendBytes(bytes); });
  is_receiving_ = true;
  const int result = Run([&] {
    String later;
    for (;;) {
      if (int error = ProcessInput(bytes)) return error;
      if (later_input_.IsEmpty()) return 0;
      // Cleared before the swap, or the bytes just handled would return to later_input_ and be
      // handled again. The string lives outside the loop because bytes points into it.
      later.Clear();
      std::swap(later, later_input_);
      bytes = later;
    }
  });
  is_receiving_ = false;
  return result;
}

int TlsEngine::Send(ByteView data, size_t* sent) {
  *sent = 0;
  if (end_code_ != 0) return end_code_;
  if (phase_ != kEstablished || is_closed_by_us_ || is_closed_by_peer_) return SocketError::kNotConnected;
  if (progress.state != TlsHandshakeState::kDone) return SocketError::kWouldBlock;
  if (int error = Run([&] { return WriteData(data, sent); })) return error;
  // *sent includes bytes that still wait in output_, so the caller goes on behind them and must
  // not send them again.
  return *sent < data.size() ? static_cast<int>(SocketError::kWouldBlock) : 0;
}

// Several records leave together: the connection takes them in one go.
int TlsEngine::WriteData(ByteView data, size_t* sent) {
  constexpr size_t kAtOnce = 4 * TlsRecordForm::kMaxContent;
  if (int error = SendRaw()) return error;
  // Goes on only while the owner takes everything. Ten full records' worth of data goes as four,
  // four and two; if the owner balks at the second part, *sent stands at eight. The end code is
  // asked each time because the owner may abandon the engine while it is sending.
  while (end_code_ == 0 && output_.IsEmpty() && *sent < data.size()) {
    if (IsTls13() && current.write.CountRecords() >= most_records_with_key)
      if (int error = SendKeyUpdate(*this)) return error;
    const ByteView part = data.subspan(*sent, std::min(kAtOnce, data.size() - *sent));
    if (int error = WriteRecord(TlsContentType::kApplicationData, part)) return error;
    *sent += part.size();
    if (int error = SendRaw()) return error;
  }
  return 0;
}

// Also inside one of the owner's calls: who closes there asks what still waits.
int TlsEngine::Flush() {
  // The step sends by itself, since Run does so only for the outermost call.
  return Run([this] { return SendRaw(); });
}

int TlsEngine::SendCloseNotify() {
  if (is_closed_by_us_ || phase_ == kIdle) return end_code_;
  return Run([this] {
    is_closed_by_us_ = true;
    const int error = SendAlert(TlsAlertLevel::kWarning, TlsAlert::kCloseNotify);
    has_written_last_ = true;
    return error;
  });
}

int TlsEngine::StopTls() {
  // Set before the call, which returns early when close_notify has already been sent.
  passes_plain_text_ = true;
  return SendCloseNotify();
}

// Doesn't go through Run, which would do nothing after a failure. An earlier code is kept. If a
// call is still running, Run wipes when the outermost one returns.
void TlsEngine::Abandon() {
  if (end_code_ == 0) end_code_ = SocketError::kNotConnected;
  is_silent_ = true;
  if (calls_ == 0) Wipe();
}

// What the owner doesn't take stays in front of whatever is written later.
int TlsEngine::SendRaw() {
  while (!output_.IsEmpty() && !is_sending_ && !is_silent_) {
    String bytes;
    // Taken out first: what the owner causes to be written during the call lands in the empty
    // output_, and the loop sends it next, since is_sending_ stops nested calls from overtaking.
    std::swap(bytes, output_);
    size_t taken = 0;
    is_sending_ = true;
    const int error = owner_.SendTlsBytes(bytes, &taken);
    is_sending_ = false;
    if (error == 0) continue;
    if (error != SocketError::kWouldBlock) return Fail(TlsAlert::kNone, error);
    // Of 100 bytes 30 were taken and 20 were written meanwhile: output_ becomes the remaining 70
    // and then the 20.
    bytes.DeleteFront(static_cast<int>(taken));
    if (int failure = bytes.AppendBytes(output_)) return failure;
    std::swap(bytes, output_);
    return 0;
  }
  if (output_.IsEmpty()) has_key_update_waiting = false;
  return 0;
}

void TlsEngine::FireSSLStatus(std::string_view text) {
  if (!is_silent_) owner_.OnTlsStatus(std::string(text).c_str());
}

void TlsEngine::FireError(int code, std::string_view text) {
  if (!is_silent_) owner_.OnTlsError(code, std::string(text).c_str());
}

int TlsEngine::SendHandshakeMessage(int message_type, ByteView body) {
  return WriteMessage(message_type, body, true);
}

int TlsEngine::SendMessageOutsideTranscript(int message_type, ByteView body) {
  return WriteMessage(message_type, body, false);
}

int TlsEngine::WriteMessage(int message_type, ByteView body, bool is_in_transcript) {
  if (end_code_ != 0) return end_code_;
  WireWriter message;
  // One byte of type, three of length, then the body: 5 bytes of body make a message of 9. The
  // transcript gets it before it is cut into records, so record headers never enter it.
  message.Number(static_cast<uint32_t>(message_type), 1);
  message.List(3, body);
  if (is_in_transcript) AddToTranscript(message.View());
  return WriteRecord(TlsContentType::kHandshake, message.View());
}

void TlsEngine::AddToTranscript(ByteView message) {
  // There is no code to return, so it throws, and Run makes kOutOfMemory of it. A call from
  // outside Run would let the exception escape.
  if (transcript.AppendBytes(message) != 0) throw std::bad_alloc();
}

void TlsEngine::CompleteHandshake() {
  const bool is_first = phase_ != kEstablished;
  // The protection in use already belongs to the new handshake. The two swaps put it into pending,
  // so that the move below brings it back along with what was negotiated.
  std::swap(pending.read, current.read);
  std::swap(pending.write, current.write);
  current = std::move(pending);
  pending.Reset(is_client);
  transcript.Clear();
  ForgetKeyExchange();
  phase_ = kEstablished;
  progress.is_established = true;
  if (is_silent_) return;
  // The owner is called last, when the phase already lets it send from inside the callback. After
  // a renegotiation it learns that it may go on, since Send answered kWouldBlock meanwhile.
  if (is_first)
    owner_.OnTlsHandshakeDone();
  else
    owner_.OnTlsReadyToSend();
}

// From what the keys were made of, whoever gets hold of it opens all that has been said (RFC 8446, E.1).
void TlsEngine::ForgetKeyExchange() {
  // Clears current and not pending, so CompleteHandshake has to move the new state there first.
  current.key_exchange.Reset();
  offer.key_shares.clear();
  offer.session.reset();
  for (TlsSecret* secret : {&notes.shared_secret, &notes.pre_shared_key, &current.master_secret})
    secret->Clear();
}

void TlsEngine::KeepSession(TlsSessionEntry entry) {
  constexpr int kMostTicket = 32768;  // a hello has to have room for it
  // Too long a ticket is passed over without an error, and the session kept before stays.
  if (entry.ticket.Length() > kMostTicket) return;
  has_begun_session_ = true;
  if (session_cache != nullptr) session_cache->Add(entry, Now());
  session = std::move(entry);
}

}  // namespace tarn::tls
