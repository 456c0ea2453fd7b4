// The record layer of an engine: what comes is cut into records, opened, and shown to the gate; what goes out is cut and
// protected.
#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/tls/engine.h"
#include "netlib/tls/handshake.h"
#include "netlib/tls/record/packet_log.h"

namespace tarn::tls {

namespace {

constexpr size_t kHeader = TlsRecordForm::kHeader;
constexpr char kUnknownTypeText[] = "SSL data packet with unknown Content Type";

bool IsRecordType(int type) {
  return type >= TlsContentType::kChangeCipherSpec && type <= TlsContentType::kApplicationData;
}

// Indexes without a check, so the type must have passed IsRecordType: Handshake is 22,
// ChangeCipherSpec 20, which gives entry 2.
const char* NameOf(int type) {
  constexpr const char* kNames[] = {"ChangeCipherSpec", "Alert", "Handshake", "ApplicationData"};
  return kNames[type - TlsContentType::kChangeCipherSpec];
}

}  // namespace

// Takes any slice of the stream: several records, or a part of one. What doesn't make a whole
// record waits in `input_` for the next call.
int TlsEngine::ProcessInput(ByteView bytes) {
  String held;  // also while its records are handled
  std::swap(held, input_);
  if (!held.IsEmpty()) {
    if (int error = held.AppendBytes(bytes)) return error;
    bytes = held;
  }
  while (!bytes.empty() && end_code_ == 0) {
    // Input can make this side answer, so a peer that keeps sending while the output isn't taken
    // away would let it grow without end. The limit is looked at before each record.
    if (ByteView(output_).size() > kTlsMostOutput) return Fail(TlsAlert::kInternalError);
    // Behind the peer's close there are no more records. The rest goes to the owner as it is, or
    // is dropped, and nothing is kept for later.
    if (is_closed_by_peer_) {
      if (passes_plain_text_) owner_.OnTlsPlaintext(bytes);
      return 0;
    }
    size_t length = 0;
    if (int error = ClassifyInput(bytes, &length)) return error;
    if (length == 0) break;
    if (int error = DispatchRecord(bytes.first(length))) return error;
    bytes = bytes.subspan(length);
  }
  // With nothing held before, the rest is still in the caller's memory and has to be copied.
  // Otherwise it is the tail of `held`: of 100 bytes with 30 left, the first 70 are cut off and
  // the string goes back without a copy.
  if (held.IsEmpty()) return input_.Assign(bytes);
  held.DeleteFront(held.Length() - static_cast<int>(bytes.size()));
  std::swap(held, input_);
  return 0;
}

// The length of the first record, or 0 until it is there as a whole.
int TlsEngine::ClassifyInput(ByteView input, size_t* length) {
  // The caller's loop sees to it that there is at least one byte.
  const int type = input[0];
  if (!IsRecordType(type)) {
    if (is_client)
      return Fail(TlsAlert::kUnexpectedMessage, TlsResult::kHandshakeFailed,
                  "Unrecognized SSL packet data received.");
    constexpr int kSsl20Length = 0x80, kSsl20ClientHello = 1;
    // An SSL 2.0 hello has a two-byte length with the top bit set, then the message type, so three
    // bytes are needed to tell. Only the very first input can be one; later the same bytes are
    // just an unknown type.
    const bool may_be_ssl20 = has_received_nothing_ && (type & kSsl20Length) != 0;
    if (may_be_ssl20 && input.size() < 3) return 0;
    if (may_be_ssl20 && input[2] == kSsl20ClientHello)
      return Fail(TlsAlert::kHandshakeFailure, TlsResult::kProtocolViolated,
                  "SSL 3.0 and SSL 2.0 are not supported");
    return Fail(TlsAlert::kUnexpectedMessage, TlsResult::kProtocolViolated, kUnknownTypeText);
  }
  if (input.size() < kHeader) return 0;
  // The header is one byte of type, two of version and two of length.
  const size_t fragment = LoadBig<uint16_t>(&input[3]);
  size_t most = TlsRecordForm::kMaxContent;
  // Protection makes a record longer than its content, so the limit is higher. Early data that is
  // to be skipped is protected too, though no key is there to say so.
  if (IsProtected(type) || early_data_to_skip > 0)
    most = IsTls13() ? TlsRecordForm::kMaxProtectedTls13 : TlsRecordForm::kMaxProtected;
  // Checked before the record is complete, so that a length that is too large fails on its header
  // and isn't waited for.
  if (fragment > most) return Fail(TlsAlert::kRecordOverflow);
  if (input.size() >= kHeader + fragment) *length = kHeader + fragment;
  return 0;
}

// Before TLS 1.3 a key protects whatever comes after it. In TLS 1.3 protected records carry
// ApplicationData outside, and a plain ChangeCipherSpec may still come between them.
bool TlsEngine::IsProtected(int outer_type) const {
  return current.read.IsActive() && (!IsTls13() || outer_type == TlsContentType::kApplicationData);
}

int TlsEngine::DispatchRecord(ByteView record) {
  has_received_nothing_ = false;
  TlsOpenedRecord opened = {.type = record[0], .content = record.subspan(kHeader)};
  const bool is_protected = IsProtected(record[0]);
  if (is_protected) {
    opened = current.read.Open(record, opened_);
    // With early data still to be skipped, a record that doesn't open is taken for part of it. The
    // first one that opens ends the skipping, and from then on a bad MAC is fatal.
    if (opened.alert == TlsAlert::kBadRecordMac && SkipsEarlyData(record.size())) return 0;
    if (opened.alert != TlsAlert::kNone) return Fail(opened.alert, opened.code, opened.text);
    early_data_to_skip = 0;
  } else if (opened.type == TlsContentType::kApplicationData && SkipsEarlyData(record.size())) {
    return 0;
  }
  if (settings.log_packets)
    FireSSLStatus(TlsPacketText(record, is_protected ? &opened : nullptr, TlsPacket::kIncoming));
  // Asked again, because in TLS 1.3 the real type is inside the protection and ClassifyInput saw
  // the outer one. NameOf below depends on it.
  if (!IsRecordType(opened.type))
    return Fail(TlsAlert::kUnexpectedMessage, TlsResult::kProtocolViolated, kUnknownTypeText);

  const TlsGateAnswer answer = TlsGateRecord(progress, {.type = opened.type,
                                                        .is_protected = is_protected,
                                                        .content = opened.content,
                                                        .had_protected_before = had_protected_record_});
  // Set after the gate was asked, so that the gate learns about earlier records and not about this
  // one.
  had_protected_record_ |= is_protected;
  if (answer == TlsGateAnswer::kIgnore) return 0;
  if (answer != TlsGateAnswer::kTake) return FailUnexpectedMessage(NameOf(opened.type));
  return HandleRecord(opened.type, opened.content);
}

// A client may have sent data under a key that this server has forgotten, or never had (RFC 8446, 4.2.10).
bool TlsEngine::SkipsEarlyData(size_t length) {
  // Whole records count, with their headers. With 100 left, a record of 60 leaves 40; another of
  // 60 is then too long, and the caller treats it as an ordinary record.
  if (length > early_data_to_skip) return false;
  early_data_to_skip -= length;
  return true;
}

int TlsEngine::HandleRecord(int type, ByteView content) {
  // Alerts go first and leave `warnings_` as it is; any other record sets it back to zero.
  if (type == TlsContentType::kAlert) return OnAlert(content);
  warnings_ = 0;
  switch (type) {
    case TlsContentType::kChangeCipherSpec:
      return OnChangeCipherSpec();
    case TlsContentType::kHandshake:
      // An empty handshake record would bring nothing forward, so it is refused. Empty application
      // data is allowed but not passed on.
      return content.empty() ? Fail(TlsAlert::kUnexpectedMessage) : OnHandshakeRecord(*this, content);
    default:
      if (!content.empty() && !is_silent_) owner_.OnTlsPlaintext(content);
      return 0;
  }
}

int TlsEngine::OnChangeCipherSpec() {
  // The gate knows the order of messages but not whether keys were made. Without this check the
  // read side could switch to a state without a key and take plain records.
  if (!pending.read.IsActive()) return FailUnexpectedMessage(NameOf(TlsContentType::kChangeCipherSpec));
  current.read = std::move(pending.read);
  pending.read = {};
  // From here the gate sees the ChangeCipherSpec as the last message, which lets Finished come and
  // holds back data.
  TlsGateMoveOn(progress, kTlsChangeCipherSpec);
  FireSSLStatus("ChangeCipherSpec message received. Switching read context");
  return 0;
}

// Switches no keys: for TLS 1.3, where the record has no meaning.
int TlsEngine::SendIdleChangeCipherSpec() {
  constexpr uint8_t kContent[] = {1};
  return WriteRecord(TlsContentType::kChangeCipherSpec, kContent);
}

int TlsEngine::SendChangeCipherSpec() {
  // The record has to be written before the move, since it still belongs to the old write state.
  // The other way round it would go out under the new keys.
  if (int error = SendIdleChangeCipherSpec()) return error;
  current.write = std::move(pending.write);
  pending.write = {};
  FireSSLStatus("ChangeCipherSpec message sent. Switching write context");
  return 0;
}

// Content of kMaxContent + 1 bytes becomes two records, the second with one byte. Empty content
// writes nothing.
int TlsEngine::WriteRecord(int type, ByteView content) {
  // Nothing may follow the last one; where TLS was stopped, plain text does.
  while (!content.empty() && !has_written_last_) {
    const ByteView part = content.first(std::min(content.size(), TlsRecordForm::kMaxContent));
    const int start = output_.Length();
    // The version in a plain record stops at TLS 1.2, as TLS 1.3 keeps its own number out of the
    // record header.
    if (int error =
            current.write.IsActive()
                ? current.write.Protect(type, part, output_)
                : TlsWritePlainRecord(type, std::min<int>(record_version, TlsVersion::kTls12), part, output_))
      return error;
    if (settings.log_packets) {
      const TlsOpenedRecord plain = {.type = type, .content = part};
      FireSSLStatus(TlsPacketText(ByteView(output_).subspan(static_cast<size_t>(start)),
                                  current.write.IsActive() ? &plain : nullptr, TlsPacket::kOutgoing));
    }
    content = content.subspan(part.size());
  }
  return 0;
}

}  // namespace tarn::tls
